import { createLucideIcon } from "lucide-react";

/** The product's small sign: four ticks around a centre. Used like any other icon. */
export const AccentMark = createLucideIcon("accent-mark", [
  ["path", { d: "M12 2v6M12 16v6M2 12h6M16 12h6", key: "ticks" }],
]);
