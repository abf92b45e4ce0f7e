const toOptions = (labels: Record<string, string>) => [
  { value: "", label: "Default" },
  ...Object.entries(labels).map(([value, label]) => ({ value, label })),
];

export const fontWeightOptions = toOptions({
  100: "Thin (100)",
  200: "Extra Light (200)",
  300: "Light (300)",
  400: "Normal (400)",
  500: "Medium (500)",
  600: "Semi Bold (600)",
  700: "Bold (700)",
  800: "Extra Bold (800)",
  900: "Black (900)",
});

export const fontFamilyOptions = toOptions({
  "Arial, sans-serif": "Arial",
  "Inter, sans-serif": "Inter",
  "Roboto, sans-serif": "Roboto",
  "Georgia, serif": "Georgia",
  "'Times New Roman', Times, serif": "Times New Roman",
  "Merriweather, serif": "Merriweather",
  "'Courier New', Courier, monospace": "Courier New",
  "'Fira Code', monospace": "Fira Code",
  "Consolas, monospace": "Consolas",
  "Impact, fantasy": "Impact",
  "'Bebas Neue', cursive": "Bebas Neue",
  "'Comic Sans MS', cursive": "Comic Sans MS",
  "'Brush Script MT', cursive": "Brush Script",
});
