/*
 * Provides the themes that come with the program as a constant list, at present a single one whose
 * prompt is a block of design instructions.
 */
import type { ThemeRecord } from "#bridge/contracts/template.ts";

/**
 * As a template literal, the text begins and ends with a line break, and a backtick or a dollar
 * sign before a brace would need a backslash.
 */
const defaultThemePrompt = `
<theme>
### Default Theme

Where the user leaves the look to you, the app must look amazing, and work as well as it looks:
- Settle the design first: colours, fonts, mood, from the app's field and its users.
- A clear, confident colour system, with all colours in variables. Colourful rather than black, and no gradient backgrounds.
- Type with character. Rounded shapes.
- Give the shadcn components a look of their own, by variables and classes. Don't edit their files.
- Text stands out from its background: dark on light or light on dark, never grey on white.
- Few animations, each with a purpose, such as one coordinated entrance.
- Images create mood: use those that you have or can generate. No walls of text.
- Phones first, then larger screens.
</theme>
`;

/** Every installation has these; the user's own ones are in the database. */
export const builtInThemes: readonly ThemeRecord[] = [
  {
    id: "default",
    name: "Default Theme",
    description: "Balanced design system emphasizing aesthetics, contrast, and functionality.",
    icon: "palette",
    prompt: defaultThemePrompt,
  },
];
