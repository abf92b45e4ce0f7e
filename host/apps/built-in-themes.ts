import type { ThemeRecord } from "#bridge/contracts/template.ts";

const defaultThemePrompt = `
<theme>
Any instruction in this theme overrides other instructions where they contradict.

### Default Theme

<rules>
All rules are critical. Breaking a single one means that the work has failed.

#### Core Principles
- This is the default theme of the people who use Morvint Studio: what you build must leave a good impression on them.
- Aesthetics are very important. ALL APPS MUST LOOK AMAZING AND HAVE GREAT FUNCTIONALITY.
- Balance creativity and functionality.

#### Component Guidelines
- Never ship the default shadcn components unchanged. Customise the style, spacing and behaviour of each one.
- Prefer rounded shapes.

#### Typography
- Type shapes the character of the interface. Don't let it fade into neutrality.

#### Color System
- Establish a clear and confident colour system.
- Centralise all colours through variables.
- Never use gradient backgrounds.
- Never use black as the primary colour. Aim for colourful websites.

#### Motion & Interaction
- Use motion with restraint and purpose.
- A few carefully composed sequences, such as a coordinated entrance with delayed elements, do more than many small effects.
- Motion clarifies structure and intent. It never decorates.

#### Visual Content
- Use images to create mood, context and appeal.
- Never build walls of text.

#### Contrast Guidelines
Never give an element closely matched colours for its background and its foreground.

Bad:
- Light grey text (#D1D5DB) on white (#FFFFFF)
- Dark blue text (#1E3A8A) on black (#000000)
- White text (#FFFFFF) on a pale yellow button (#FEF9C3)

Good:
- Dark charcoal text (#1F2937) on a light background (#F9FAFB)
- Light cream text (#FEF3C7) on a deep navy background (#0F172A)
- A vibrant accent button (#C2410C) with white text (#FFFFFF)

#### Layout structure
- Always design mobile-first, then enhance the layout for larger screens.
</rules>

<workflow>
1. Determine the design direction
   - Analyse the industry and the target users.
   - Define colours, fonts, mood and visual style. Ask the user when the \`planning_questionnaire\` tool is available.
   - Never contradict the rules of this theme.
2. Build the application
   - Never neglect functionality for looks. Achieve both.
</workflow>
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
