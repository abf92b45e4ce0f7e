/** A master of a presentation. It has no placeholders, header or footer: slides place all shapes. */
export interface SlideMaster {
  name: string;
  /** From the names that slides use ("bg1") to those of the theme ("lt1"). */
  colorMapping: Record<string, string>;
  /** Nine paragraph levels each; null where the style leaves a level undefined. */
  textStyles: Record<"title" | "body" | "other", (TextLevel | null)[]>;
  theme: Theme;
  layouts: { name: string }[];
}

export interface TextLevel {
  alignment: "left" | "center";
  size: number;
  font: "major" | "minor";
  marginIndent?: number;
  indent?: number;
  bullet?: string;
  spaceBeforePercent?: number;
}

export interface Theme {
  name: string;
  /** By the theme's names ("dk1", "accent1"), in the order of the file format. */
  colors: Record<string, string | { system: string; lastColor: string }>;
  fonts: Record<"major" | "minor", ThemeFont>;
}

export interface ThemeFont {
  latin: string;
  panose: string;
  /** Typefaces by script code, such as "Jpan". */
  scripts: Record<string, string>;
}
