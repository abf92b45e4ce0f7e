export function OptionalLabel({ children }: { children: string }) {
  return (
    <>
      {children} <span className="font-normal text-3">(optional)</span>
    </>
  );
}
