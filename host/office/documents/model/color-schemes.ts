import { mapTexts } from "#host/base/map-texts.ts";

export const colorRoles = [
  "primary",
  "primaryText",
  "secondary",
  "surface",
  "muted",
  "border",
] as const;
type ColorRole = (typeof colorRoles)[number];
export type OfficeColorScheme = Record<ColorRole, string>;

/** From the colours that a template is drawn in to their roles. */
export type TemplateColorMap = Partial<Record<string, ColorRole>>;

/** How a caller chooses the colours of a file. */
export interface ColorChoice {
  colorScheme?: string;
  colors?: Record<string, unknown>;
}

function scheme(
  primary: string,
  secondary: string,
  surface: string,
  muted: string,
  border: string,
): OfficeColorScheme {
  return { primary, primaryText: "FFFFFF", secondary, surface, muted, border };
}

const slate = scheme("0F172A", "2563EB", "F8FAFC", "475569", "E2E8F0");

const colorSchemes = new Map([
  ["slate", slate],
  ["navy", scheme("0A192F", "0284C7", "F0F4F8", "334155", "CBD5E1")],
  ["forest", scheme("1B4332", "2D6A4F", "F2F9F5", "2D4A3E", "D1E7DD")],
  ["crimson", scheme("881337", "BE123C", "FFF1F2", "831843", "FECDD3")],
  ["teal", scheme("134E4A", "0D9488", "F0FDFA", "115E59", "CCFBF1")],
  ["violet", scheme("3B0764", "7C3AED", "F5F3FF", "5B21B6", "DDD6FE")],
  ["charcoal", scheme("18181B", "3F3F46", "F4F4F5", "52525B", "E4E4E7")],
  ["sunset", scheme("7C2D12", "C2410C", "FFF7ED", "9A3412", "FED7AA")],
  ["ocean", scheme("0C4A6E", "0284C7", "F0F9FF", "075985", "BAE6FD")],
  ["emerald", scheme("064E3B", "059669", "ECFDF5", "065F46", "A7F3D0")],
  ["graphite", scheme("111827", "374151", "F9FAFB", "4B5563", "E5E7EB")],
  ["indigo", scheme("1E1B4B", "4F46E5", "EEF2FF", "3730A3", "C7D2FE")],
  ["rose", scheme("881337", "E11D48", "FFF1F2", "9F1239", "FECDD3")],
  ["amber", scheme("78350F", "B45309", "FFFBEB", "78350F", "FDE68A")],
  ["mint", scheme("064E3B", "0D9488", "F0FDFA", "115E59", "99F6E4")],
]);

/** Templates and their elements are drawn in these colours, and recoloured afterwards. */
export const templatePalette = scheme("0B2545", "3E7CB1", "F2F4F7", "5B6570", "C7CDD3");

/** Running text of the builders, under every scheme. */
export const bodyTextColor = "1E293B";

export const listColorSchemeNames = (): string[] => [...colorSchemes.keys()];

/** An unknown name gives slate, and an override that is no colour is ignored. */
export function resolveColorScheme({
  colorScheme = "",
  colors,
}: ColorChoice = {}): OfficeColorScheme {
  const resolved = { ...(colorSchemes.get(colorScheme) ?? slate) };
  for (const role of colorRoles) {
    const color = colors?.[role];
    if (typeof color === "string" && /^#?[\da-f]{6}$/i.test(color))
      resolved[role] = color.slice(-6).toUpperCase();
  }
  return resolved;
}

/** The scheme that some of its colours belong to. The others come from the one that is most like it. */
export function completeScheme(known: Partial<OfficeColorScheme>): OfficeColorScheme {
  const likeness = (one: OfficeColorScheme) =>
    colorRoles.filter((role) => one[role] === known[role]).length;
  const [closest = slate] = [...colorSchemes.values()].toSorted(
    (a, b) => likeness(b) - likeness(a),
  );
  return { ...closest, ...known };
}

/** A copy of the tree in which every text that is a colour of the map has its role's colour. */
export function replaceColorTokens<Tree>(
  tree: Tree,
  colorMap: TemplateColorMap,
  colors: OfficeColorScheme,
): Tree {
  return mapTexts(tree, (text) => {
    const role = colorMap[text.toUpperCase()];
    return role ? colors[role] : text;
  });
}
