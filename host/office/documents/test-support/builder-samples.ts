// Inputs that use everything the builders understand.

export const sampleMarkdown = `# Results
Sales **rose** by *a third*, see \`report.csv\`: 2 * 3.
## Regions
By [region](https://example.com/a?b=1&c=2):
| Region | Sales |
|:--|--:|
| North | 10 |
| **South** | 12 | extra |
After it.

> Growth came
> from the south.
---
### Plans
1. Hire
   - soon
\`\`\`
npm start
\`\`\`
2. Expand
#### **Total**`;

/**
 * The same ideas appear in several forms: flags such as `cover` next to named layouts, columns as
 * lists or as objects, and items as strings or as an object. Some texts only resemble markup, such
 * as the asterisks in 2**10, the colon in 10:30 and the brackets in the name of the picture.
 */
export const sampleSlides = [
  { cover: true, title: "Annual Plan", subtitle: "Where we go next", eyebrow: "2027" },
  {
    title: "Goals",
    items: [
      "**Growth**: double the revenue",
      "Meet at 10:30 ![by the bay](Bay (1).jpg)",
      "See https://example.com",
      "From 2**10 to 2**20 users",
    ],
  },
  {
    stats: [
      { value: "42%", label: "Growth" },
      { value: 7, label: "Markets" },
    ],
  },
  {
    layout: "closing",
    data: [
      ["Plan", "Price"],
      ["Basic", 10],
      ["**Pro**", null],
    ],
  },
  { left: { title: "Before", items: ["Slow", "Manual"] }, right: { title: "After", text: "Fast" } },
  { left: ["Wine", "Beer"], right: ["Tea"] },
  { quote: "It just works.", author: "A customer", notes: "Pause here" },
  { layout: "section", title: "Outlook", desc: "The next year" },
  { layout: "split", title: "Drinks", items: ["Wine", "Beer", "Coffee"] },
  {
    closing: true,
    title: "Next",
    items: ["Hire", { who: "Ann", what: "Sell" }],
    contact: "team@example.com",
  },
];

/**
 * Holds values that are easily damaged: postcodes with leading zeros, a comma inside quotes, a
 * price with a thousands separator, and an empty line between records. The slash in the name is a
 * character that Excel doesn't accept in sheet names.
 */
export const sampleSheet = {
  name: "Q1/Q2",
  title: "Orders",
  subtitle: "First half",
  csv: 'Item, Postcode, Price, Share, Weight, Count\n"Nuts, salted",00501,"$1,250.00",12.5%,2.75,-42\n\nFigs,01067,$3.50,7%,0.1,2',
  totals: true,
};
