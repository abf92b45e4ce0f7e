/*
 * Sets up Tailwind: which files it searches for class names, and the theme that ties its classes
 * to CSS variables. A change of these variables, as under the class "dark", recolours the app
 * without other class names.
 */
import type { Config } from "tailwindcss";
import animate from "tailwindcss-animate";

/** The colours themselves are CSS variables in src/globals.css. */
const color = (name: string) => `hsl(var(--${name}))`;
/**
 * A background with the text colour that belongs on it: `surface("card")` serves "bg-card" from
 * --card and "text-card-foreground" from --card-foreground. Both variables must hold bare HSL
 * channels, such as "0 0% 100%", as `color` puts the hsl() around them.
 */
const surface = (name: string) => ({
  DEFAULT: color(name),
  foreground: color(`${name}-foreground`),
});

/**
 * The sidebar is spelled out because its background is in --sidebar-background, where `surface`
 * would read --sidebar. The accordion moves to a height that Radix measures, as CSS keyframes
 * don't animate to "auto".
 */
export default {
  darkMode: "class",
  content: [
    "./pages/**/*.{ts,tsx}",
    "./components/**/*.{ts,tsx}",
    "./app/**/*.{ts,tsx}",
    "./src/**/*.{ts,tsx,js,jsx}",
  ],
  prefix: "",
  theme: {
    container: {
      center: true,
      padding: "2rem",
      screens: { "2xl": "1400px" },
    },
    extend: {
      colors: {
        border: color("border"),
        input: color("input"),
        ring: color("ring"),
        background: color("background"),
        foreground: color("foreground"),
        primary: surface("primary"),
        secondary: surface("secondary"),
        destructive: surface("destructive"),
        muted: surface("muted"),
        accent: surface("accent"),
        popover: surface("popover"),
        card: surface("card"),
        sidebar: {
          DEFAULT: color("sidebar-background"),
          foreground: color("sidebar-foreground"),
          primary: color("sidebar-primary"),
          "primary-foreground": color("sidebar-primary-foreground"),
          accent: color("sidebar-accent"),
          "accent-foreground": color("sidebar-accent-foreground"),
          border: color("sidebar-border"),
          ring: color("sidebar-ring"),
        },
      },
      borderRadius: {
        lg: "var(--radius)",
        md: "calc(var(--radius) - 2px)",
        sm: "calc(var(--radius) - 4px)",
      },
      keyframes: {
        "accordion-down": {
          from: { height: "0" },
          to: { height: "var(--radix-accordion-content-height)" },
        },
        "accordion-up": {
          from: { height: "var(--radix-accordion-content-height)" },
          to: { height: "0" },
        },
      },
      animation: {
        "accordion-down": "accordion-down 0.2s ease-out",
        "accordion-up": "accordion-up 0.2s ease-out",
      },
    },
  },
  plugins: [animate],
} satisfies Config;
