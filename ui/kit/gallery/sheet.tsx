/*
 * Arranges gallery samples in a scrolling grid, one column wide until the `wide` breakpoint makes
 * it four; a left border parts each child from the one before, and titled groups stack inside
 * columns.
 */
import type { ReactNode } from "react";

export function Sheet({ children }: { children: ReactNode }) {
  return (
    <div className="grid h-full grid-cols-1 overflow-y-auto wide:grid-cols-4 [&>*+*]:border-l">
      {children}
    </div>
  );
}

export function Column({ children }: { children: ReactNode }) {
  return <div className="flex min-w-0 flex-col gap-4 p-4">{children}</div>;
}

export function Group({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section>
      <h2 className="mb-2 text-small font-semibold text-2">{title}</h2>
      {children}
    </section>
  );
}
