import { expect, test } from "vitest";
import {
  addBroughtAlong,
  describeLost,
  findNewForm,
  followChanges,
  losesEntries,
} from "./list-loss.ts";

const items = [
  { id: 1, text: "Anna Berg", due: "2027-01-05T10:00:00.000Z", group: "work" },
  { id: 2, text: "Ben Ott", due: "2027-02-07T10:00:00.000Z", group: "work" },
];
const examples = [
  { id: 1, text: "First task", group: "work" },
  { id: 2, text: "Second task", group: "home" },
];
const store = (entries: unknown) => ({ state: { entries, groups: ["work", "home"] }, version: 0 });

test.each([
  ["an empty list", items, [], true],
  ["examples of the same groups", items, examples, true],
  ["an empty list in a store that has its groups", store(items), store([]), true],
  ["an empty list as text in a store", { todos: JSON.stringify(items) }, { todos: "[]" }, true],
  ["a list of numbers that is emptied", [80, 81.5], [], true],
  ["presets without the days that were ticked", [{ days: ["Mon", "Tue"] }], [{ days: [] }], true],
  ["only the entries that have a newer field", [...examples, ...items], items, true],
  ["a few chosen to stay", examples, examples.slice(1), false],
  [
    "names in two parts, and dates as numbers",
    items,
    items.map(({ text, due, group }) => ({ names: text.split(" "), due: Date.parse(due), group })),
    false,
  ],
  ["emptied notes", "Call Anna on Monday", "", true],
  ["another day and tab", { day: "Sat Jan 02 2027", tab: "plan" }, { day: "", tab: "home" }, false],
  ["the list in a store", items, store(items), false],
  ["the next place of a snake", [{ x: 1, y: 2 }], [{ x: 5, y: 5 }], false],
])("judges %s", (_, former, value, isLost) => {
  expect(losesEntries(JSON.stringify(former), JSON.stringify(value))).toBe(isLost);
});

test.each([
  [store(items), store(items.slice(0, 1)), "Ben Ott"],
  [[{ id: "a-few", day: "2027-01-05T10:00:00.000Z", kg: 80 }], [], "2027-01-05T10:00:00.000Z"],
  ["Call Anna on Monday", "", "Call Anna on Monday"],
])("names an entry that is gone, as the user knows it", (former, value, name) => {
  expect(describeLost(JSON.stringify(former), JSON.stringify(value))).toBe(name);
});

test("adds what the code has brought into its form, and neither what other code has added nor anything twice", () => {
  const [anna, ben, emil, example] = [1, 2, 3, 4].map((id) => ({ id, fullName: `Client ${id}` }));
  const replaced = { value: JSON.stringify([anna]), by: JSON.stringify([anna, example]) };
  const add = (current: unknown) =>
    JSON.parse(addBroughtAlong(JSON.stringify([anna, ben]), JSON.stringify(current), [replaced]));
  expect(add([{ ...anna, fullName: "" }, emil, example])).toEqual([anna, ben, emil]);
  expect(
    add([
      { fullName: "Client 1", isNew: true },
      { id: 5, name: "Eva" },
    ]),
  ).toEqual([anna, ben]);
});

test.each([
  ["another number", { id: 1, name: "Emil", kg: 5 }, { id: 3, name: "Emil", kg: 5 }],
  ["its own fields", { id: 7, name: "Emil", pounds: 5 }, { id: 7, name: "Emil", pounds: 5 }],
])(
  "what is entered in an emptied list has %s beside the entries that return",
  (_, entry, added) => {
    const former = [
      { id: 1, name: "Anna", kg: 80 },
      { id: 2, name: "Ben", kg: 81.5 },
    ];
    expect(
      JSON.parse(followChanges(JSON.stringify(former), "[]", JSON.stringify([entry]), "present")),
    ).toEqual([...former, added]);
  },
);

test("an undo keeps what was entered in a newer form, and the change with which code has saved that first", () => {
  const former = [
    { id: 1, client: "Berg Anna", phone: "1", paid: false },
    { id: 2, client: "Ott Ben", phone: "2", paid: false },
  ];
  const current = [
    { id: 3, first: "Eva", last: "Lind", phone: "3", at: "2027-01-05T10:00" },
    { id: 1, first: "Anna", last: "Berg", phone: "1", paid: true },
    { id: 2, first: "Ben", last: "Ott", phone: "2", paid: false },
  ];
  const [before, now] = [former, current].map((value) => JSON.stringify(value));
  const returned = followChanges(before!, findNewForm(before!, now!)!, now!, "former");
  expect(JSON.parse(returned)).toEqual([
    { ...former[0], paid: true },
    former[1],
    { ...current[0], client: "Eva Lind", paid: false },
  ]);
  const isPaid = [{ ...former[0], paid: true, phone: undefined }, former[1]];
  expect(findNewForm(before!, JSON.stringify(isPaid))).toBeUndefined();
  const paidOn = (day: string | null) => JSON.stringify(former.map((one) => ({ ...one, day })));
  expect(findNewForm(paidOn(null), paidOn("2027-01-05"))).toBeUndefined();
});
