/** Text that turns bold when chosen, with the space for it kept free so that its neighbours stay put. */
export function SteadyText({ children }: { children: string }) {
  return (
    <span
      data-text={children}
      className="inline-flex flex-col after:invisible after:h-0 after:overflow-hidden after:font-semibold after:content-[attr(data-text)]"
    >
      {children}
    </span>
  );
}
