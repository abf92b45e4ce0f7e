import { cva } from "class-variance-authority";

/** The edge, ground and focus ring that everything one types into or chooses from shares. */
export const fieldFrame = cva(
  [
    "flex w-full items-center gap-1.5 rounded-2 border bg-paper text-ui text-1 icon-14 transition-colors",
    "has-[input:focus-visible]:border-accent has-[input:focus-visible]:outline-2 has-[input:focus-visible]:-outline-offset-1 has-[input:focus-visible]:outline-accent",
    "focus-visible:border-accent focus-visible:-outline-offset-1",
    "data-invalid:border-danger has-data-invalid:border-danger",
    "data-disabled:border-line data-disabled:bg-sunken data-disabled:text-off",
    "has-[input:disabled]:border-line has-[input:disabled]:bg-sunken has-[input:disabled]:text-off",
  ],
  {
    variants: {
      /** `quiet` for search, selects and the address box: they need no 3:1 edge to be found. */
      edge: {
        field: "border-line-field hover:border-(--text-color-2)",
        quiet: "border-line-2 hover:border-line-field",
      },
      size: { md: "h-control px-2", lg: "h-form px-2.5", auto: "" },
    },
    defaultVariants: { edge: "field", size: "md" },
  },
);
