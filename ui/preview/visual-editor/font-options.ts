/*
 * Builds the two option lists, font weights and font families, from which the visual editor's text
 * tools let the user choose. An option's value is CSS text that goes into a style edit as it
 * stands, and its label is a phrase to be translated when shown.
 */
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase, verbatim } from "#ui/base/translations/translator.ts";
/**
 * Puts an option with an empty value first, which the style tools select when the component's own
 * value is not in the list. The remaining options take their values from the object's keys, so a
 * numeric key such as 700 becomes the string "700".
 */
const toOptions = (labels: Record<string, Phrase>) => [
  { value: "", label: phrase("home:preview.visualEditor.default") },
  ...Object.entries(labels).map(([value, label]) => ({ value, label })),
];

/**
 * Integer keys are enumerated in ascending order whatever their order here, so the weights run
 * from 100 to 900.
 */
export const fontWeightOptions = toOptions({
  100: phrase("home:preview.visualEditor.thin100"),
  200: phrase("home:preview.visualEditor.extraLight200"),
  300: phrase("home:preview.visualEditor.light300"),
  400: phrase("home:preview.visualEditor.normal400"),
  500: phrase("home:preview.visualEditor.medium500"),
  600: phrase("home:preview.visualEditor.semiBold600"),
  700: phrase("home:preview.visualEditor.bold700"),
  800: phrase("home:preview.visualEditor.extraBold800"),
  900: phrase("home:preview.visualEditor.black900"),
});

// Not translated: the names of fonts.
export const fontFamilyOptions = toOptions({
  "Arial, sans-serif": verbatim("Arial"),
  "Inter, sans-serif": verbatim("Inter"),
  "Roboto, sans-serif": verbatim("Roboto"),
  "Georgia, serif": verbatim("Georgia"),
  "'Times New Roman', Times, serif": verbatim("Times New Roman"),
  "Merriweather, serif": verbatim("Merriweather"),
  "'Courier New', Courier, monospace": verbatim("Courier New"),
  "'Fira Code', monospace": verbatim("Fira Code"),
  "Consolas, monospace": verbatim("Consolas"),
  "Impact, fantasy": verbatim("Impact"),
  "'Bebas Neue', cursive": verbatim("Bebas Neue"),
  "'Comic Sans MS', cursive": verbatim("Comic Sans MS"),
  "'Brush Script MT', cursive": verbatim("Brush Script"),
});
