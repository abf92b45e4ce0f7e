import { Fragment } from "react";

/** Names with their values in a fixed-width font; a dash stands for a missing one. */
export function FactList({ facts }: { facts: Record<string, string | null | undefined> }) {
  return (
    <dl className="grid grid-cols-[auto_1fr] items-baseline gap-x-4 gap-y-1.5 rounded-2 border bg-sunken p-3">
      {Object.entries(facts).map(([name, value]) => (
        <Fragment key={name}>
          <dt className="text-2">{name}</dt>
          <dd className="font-mono text-code wrap-anywhere select-text">{value ?? "—"}</dd>
        </Fragment>
      ))}
    </dl>
  );
}
