/**
 * Runs Tailwind over the style sheets, then adds vendor prefixes to the result.
 */
export default {
  plugins: {
    tailwindcss: {},
    autoprefixer: {},
  },
};
