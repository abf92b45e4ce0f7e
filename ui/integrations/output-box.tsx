/** What a command printed, or the details of an error. */
export function OutputBox({ children }: { children: string }) {
  return (
    <pre className="max-h-[40vh] overflow-auto rounded-2 border bg-sunken px-2.5 py-2 font-mono text-code wrap-anywhere whitespace-pre-wrap select-text">
      {children}
    </pre>
  );
}
