/*
 * These tests check how a page in the iframe of a panel hands typed text, choices, focus and
 * scroll place to the page that follows it, and how it fills fields that were made anew. Many of
 * them type into the page, replace it by changing the iframe's src, and read what it told through
 * its message port. Others post a fill message of their own and look at the fields. The panel
 * collects messages in the list `received`, so a test that reads told fields first has to put a
 * handler on the port that the page has sent. Expected names of fields are written out as nameOf
 * builds them, and change together with it.
 */
import { expect, test } from "vitest";
import type { MessageOfType, PanelMessage } from "#bridge/shared/preview-page/messages.ts";
import { handled, page, panel, post, startTestPage } from "../test-support/test-page.ts";

startTestPage();

/** However slow the computer is, none of the page's time limits passes. It began a minute ago. */
const stopClock = () => page.evaluate("performance.now = () => 60_000");

// Goes the whole way: fill a form, replace the page, give the told fields back to the new one. The
// form has a field of each kind, with a password, a text and a select that the app empties, and
// two inputs that differ by nothing but their labels.
test("a page that ends tells what stands in its fields, and the next one goes on with that", async () => {
  const addForm = () =>
    page.evaluate(`document.body.insertAdjacentHTML("afterbegin", '<form style="margin-top:40px">' +
      '<input name=name><input name=sent><input type=password name=secret>' +
      '<input type=checkbox name=a><input type=radio name=b value=1><input type=radio name=b value=2>' +
      '<label>Address 1<input></label><label>Address 2<input></label>' +
      '<select name=emptied><option value="">Choose<option>1</select>' +
      '<select name=c><option>1<option>2</select></form>')`);
  await addForm();
  // The port comes with the page's own announcement. What arrives there is put into the same list
  // under the type "fields", which the waits below look for.
  await panel.evaluate(
    `received.find(({ type }) => type === "morvint-page-keeps-fields").port.onmessage = ({ data }) =>
      received.push({ type: "fields", fields: data.fields })`,
  );
  // The password is typed like the others but must not be told: the selector for fields leaves out
  // its type. The order counts, too, as fields are told in the order of their last change.
  for (const name of ["sent", "secret", "name"]) await page.fill(`[name=${name}]`, "Anna");
  await page.fill("label:nth-of-type(2) input", "Anna");
  await page.check("[name=a]");
  await page.check("[value='2']");
  // What picks a component chooses nothing in the app.
  await post({ type: "activate-velkrin-studio-component-selector" });
  await handled();
  await page.click("a");
  // Arrow keys change a select as a user does, with a trusted event. noteField passes over events
  // that scripts make. The keyboard belongs to the panel, whose iframe holds the focused field.
  for (const name of ["emptied", "c"]) {
    await page.focus(`[name=${name}]`);
    await panel.keyboard.press("ArrowDown");
  }
  // As an app does once it has sent a text.
  await page.evaluate(
    "for (const name of ['sent', 'emptied']) document.querySelector(`[name=${name}]`).value = ''",
  );
  // A new address replaces the document in the iframe. Its pagehide listener then tells the
  // fields.
  await panel.evaluate("document.querySelector('iframe').src += '?again'");
  const told = await panel.waitForFunction(`received.find(({ type }) => type === "fields")`);
  const { fields } = (await told.jsonValue()) as MessageOfType<PanelMessage, "morvint-fill-fields">;
  // Emptied by a script, both fields still count as typed and are told as empty. The select reads
  // as "" because its option "Choose" has an empty value.
  expect(fields.filter(({ value }) => value === "")).toHaveLength(2);

  // The first document has sent one such message already, so the second one belongs to the new
  // page.
  await panel.waitForFunction(
    `received.filter(({ type }) => type === "velkrin-studio-document-loaded").length === 2`,
  );
  await page.waitForLoadState();
  await addForm();
  // A change event from any field bubbles up to the window, so this lists which fields the fill
  // has set, and in what order.
  await page.evaluate("changes = []; onchange = ({ target }) => changes.push(target.name)");
  // The picking of a component is on before the fill. Ticks are set by a click on the field, which
  // has to work even then.
  await post(
    { type: "activate-velkrin-studio-component-selector" },
    { type: "morvint-fill-fields", fields, scrollY: 0 },
  );
  await handled();
  const read = `[...document.querySelectorAll("input, select")].map((field) =>
    /checkbox|radio/.test(field.type) ? field.checked : field.value)`;
  // In the order of the document: name, sent, secret, the checkbox, both radio buttons, Address 1,
  // Address 2, emptied, c.
  expect(await page.evaluate(read)).toEqual([
    "Anna",
    "",
    "",
    true,
    false,
    true,
    "",
    "Anna",
    "",
    "2",
  ]);
  // The empty name is that of Address 2. The fields "sent" and "emptied" are missing here: they
  // already read as "", so setField is not called and the app hears of no change.
  expect(await page.evaluate("changes")).toEqual(["name", "", "a", "b", "c"]);
  expect(await page.evaluate("document.activeElement.name")).toBe("c");
});

// Each row gives the title of the next page, what its field should hold, a script to run in the
// former page, and whether the user clicks in the next page before the fill.
test.each([
  ["the same class", "Class 5", "Bring a pen"],
  ["another class", "Class 6", ""],
  [
    "the same class, once a message is gone",
    "Class 5",
    "Bring a pen",
    "document.body.insertAdjacentHTML('beforeend', '<div aria-live=polite>Saved</div>')",
  ],
  [
    "the same class, once an error has emptied the page",
    "Class 5",
    "Bring a pen",
    "console.debug('[vite] hot updated: /menu.js'), document.body.replaceChildren()",
  ],
  [
    "the same class, once an error stands in the place of the page",
    "Class 5",
    "Bring a pen",
    `{
      const { innerHTML } = document.body;
      console.debug("[vite] hot updated: /menu.js");
      document.body.innerHTML = "<button>Try again";
      console.debug("[vite] hot updated: /menu.js");
      document.body.innerHTML = innerHTML;
    }`,
  ],
  [
    "the same class, once an error has emptied a page that has just made its form anew",
    "Class 5",
    "Bring a pen",
    `new Promise((resolve) => {
      console.debug("[vite] hot updated: /menu.js");
      document.forms[0].outerHTML += "";
      document.forms[0].news.oninput = () => setTimeout(() => resolve(document.body.replaceChildren()));
    })`,
  ],
  ["a form that the user has opened, which may be for another pupil", "Class 5", "", "", true],
])(
  "what was typed after a click goes on with %s",
  async (_, title, expected, update = "", isOpened = false) => {
    // An input named "matches" hides the method of that name on its form, so code that calls
    // form.matches() would throw. The look of the page has to be read without it.
    const show = (name: string) =>
      page.evaluate(
        `document.body.innerHTML = "<h1>${name}</h1><button>Here</button><form><input name=matches><input name=news></form>"`,
      );
    await show("Class 5");
    await panel.evaluate(
      `received.find(({ type }) => type === "morvint-page-keeps-fields").port.onmessage = ({ data }) =>
      received.push({ ...data, type: "fields" })`,
    );
    // This sets pressedAt and usedPath. From then on the page tells its look along with the
    // fields, and drops what was typed before the press.
    await page.click("button");
    await page.fill("[name=news]", "Bring a pen");
    // A heading is no control and has no pointer cursor, so pressedAt stays where it was and the
    // text typed since then is still told.
    await page.click("h1");
    await page.evaluate(update);
    await panel.evaluate("document.querySelector('iframe').src += '?again'");
    await panel.waitForFunction(
      `received.filter(({ type }) => type === "velkrin-studio-document-loaded").length === 2`,
    );
    // What it tells as it ends comes last.
    const former = await panel.evaluate<MessageOfType<PanelMessage, "morvint-fill-fields">>(
      `received.findLast(({ type }) => type === "fields")`,
    );
    await page.waitForLoadState();
    await show(title);
    // Any use of the new page before the fill ends it: usedPath is set, and the former fields are
    // dropped although the look is the same.
    if (isOpened) await page.click("h1");
    // The handler above has stored the message under the type "fields", so its type has to be set
    // again. The look goes along: with "Class 6" its hash differs, and the field stays empty.
    await post({ ...former, type: "morvint-fill-fields" });
    await handled();
    expect(await page.locator("[name=news]").inputValue()).toBe(expected);
  },
);

test("what the app saves by itself is no draft", async () => {
  // The page learns of requests through messages from the service worker, so the PUT below needs
  // one in control.
  await page.waitForFunction("navigator.serviceWorker.controller");
  // With the clock at rest, each field counts as typed less than 3000 ms ago, however long the
  // steps take. A save of unknown content thus drops all that was typed before it.
  await stopClock();
  // The fields save to localStorage, to a database and by a request. "size" saves nothing itself
  // and goes with a later save. "draft" stores a mere time, which does not contain the typed word,
  // so it stays.
  await page.evaluate(`new Promise((resolve) => {
    const opening = indexedDB.open("shop");
    opening.onupgradeneeded = () => opening.result.createObjectStore("prices");
    opening.onsuccess = () => resolve(void (database = opening.result));
    document.body.innerHTML = \`<input name=size>
      <input name=rate oninput="localStorage.setItem('rate', value)">
      <input name=price oninput="database.transaction('prices', 'readwrite')">
      <input name=stock oninput="fetch('/stock', { method: 'PUT', body: value })">
      <input name=draft oninput="localStorage.setItem('seen', Date.now())">\`;
  })`);
  await panel.evaluate(
    `received.find(({ type }) => type === "morvint-page-keeps-fields").port.onmessage = ({ data }) =>
      received.push({ type: "fields", fields: data.fields })`,
  );
  for (const name of ["size", "rate", "price", "stock"]) await page.fill(`[name=${name}]`, name);
  // Without this wait, the PUT could be noted after the draft is typed and would drop the draft,
  // too.
  await panel.waitForFunction(`received.some(({ method }) => method === "PUT")`);
  await page.fill("[name=draft]", "draft");
  await panel.evaluate("document.querySelector('iframe').src += '?again'");
  const told = await panel.waitForFunction(`received.find(({ type }) => type === "fields")`);
  // The list has to match in length, so this also shows that the other four fields were not told.
  expect(await told.jsonValue()).toMatchObject({ fields: [{ value: "draft" }] });
});

// With "bunches" and "4 lb", the first row saves "bunches4", which contains the unit and takes it
// off the drafts. The second saves "4", in which no typed word is found.
test.each([
  ["saved", "unit.value + parseInt(sum.value)"],
  ["saved in another form", "parseInt(sum.value)"],
])("what a form holds of the entry before, %s, goes on with the next", async (_, entry) => {
  await panel.evaluate(
    `received.find(({ type }) => type === "morvint-page-keeps-fields").port.onmessage = ({ data }) =>
      received.push({ type: "fields", values: data.fields.map(({ value }) => value) })`,
  );
  await page.evaluate(`document.body.innerHTML = \`<form onsubmit="event.preventDefault();
      localStorage.setItem('harvest', ${entry}); sum.value = ''">
      <input name=unit><input name=sum><button>Save</button></form><button>Hide\``);
  await page.fill("[name=unit]", "bunches");
  await page.fill("[name=sum]", "4 lb");
  // "Save" sends the form. "Hide" stands outside of it and moves pressedAt again, so what was
  // typed before is too old to be told by itself.
  for (const name of ["Save", "Hide"]) await page.getByRole("button", { name }).click();
  // Typing in the form again gives a new time to all of its fields that were typed in before, even
  // those dropped by a save. The unit is therefore told with the new sum.
  await page.fill("[name=sum]", "6 lb");
  await panel.evaluate("document.querySelector('iframe').src += '?again'");
  const told = await panel.waitForFunction(`received.findLast(({ type }) => type === "fields")`);
  expect(await told.jsonValue()).toMatchObject({ values: ["bunches", "6 lb"] });
});

// In these rows the control takes the focus, and noteChoice marks it as used by its role. A click
// inside a label would otherwise pass for one on a field.
test.each([
  [
    "in a list that opens before the click, and gives the focus back",
    `<button type=button role=combobox onpointerdown="event.preventDefault();
      setTimeout(() => { textContent = 'chosen'; focus() })">pounds</button>`,
  ],
  [
    "by a button in a label",
    `<label><button type=button role=checkbox onclick="textContent = 'chosen'">open</button></label>`,
  ],
  [
    "of a tab by the keyboard",
    `<button type=button role=tab onfocus="textContent = 'chosen'">Income</button>`,
    () => page.focus("[role]"),
  ],
])(
  "fills no form that an update has made anew without the choice %s",
  async (_, control, choose = () => page.click("[role]")) => {
    // The update changes the id from _r_9_ to _r_a_. Both become _r_#_ in the name of the field,
    // so it is still known.
    const form = JSON.stringify(`<form>${control}<input id=_r_9_ name=sum></form>`);
    const typeAndUpdate = async () => {
      await page.fill("input", "6");
      await page.evaluate(
        `console.debug("[vite] hot updated: /menu.js"); document.body.innerHTML = ${form.replace("_r_9_", "_r_a_")}`,
      );
      // The fill comes 50 ms after the update. This waits well beyond that, so an empty field
      // means that none was made.
      await panel.waitForTimeout(200);
      return page.locator("input").inputValue();
    };
    await page.evaluate(`document.body.innerHTML = ${form}`);
    // The same update without a choice does fill the field, which shows that the empty one below
    // is due to the choice.
    expect(await typeAndUpdate()).toBe("6");
    await choose();
    await page.getByText("chosen").waitFor();
    // The chosen control was replaced with the form. One used element out of the page is enough to
    // stop the fill.
    expect(await typeAndUpdate()).toBe("");
  },
);

test("a page that grows goes to where the former one was, and then stays where the user is", async () => {
  const setHeight = (height: string) => page.evaluate(`document.body.style.height = "${height}"`);
  const readPlace = () => page.evaluate("scrollY");
  await stopClock();
  // The page is still too short to scroll that far, so the place has to be kept until it grows.
  await post({ type: "morvint-fill-fields", fields: [], scrollY: 900 });
  await handled();
  await setHeight("3000px");
  await expect.poll(readPlace).toBe(900);
  await page.evaluate("scrollTo(0, 100)");
  await setHeight("4000px");
  // Gives a late scroll time to happen, since nothing tells when none will come.
  await panel.waitForTimeout(200);
  expect(await readPlace()).toBe(100);
  // The field in which he typed before may be out of sight.
  await page.evaluate(
    `document.body.insertAdjacentHTML("afterbegin", "<input name=sum style=position:absolute;top:0>")`,
  );
  // The parts are type, id, name, placeholder and aria-label, then the text of any labels, then
  // the value of a tick or false.
  const name = JSON.stringify(["text", null, "sum", null, null, false]);
  const fields = [{ name, value: "500", hasFocus: true }];
  await post({ type: "morvint-fill-fields", fields, scrollY: 100 });
  await expect.poll(() => page.evaluate("document.activeElement.value")).toBe("500");
  // Focusing a field at the top would scroll there. fillFields scrolls back in the same run, so
  // the place can be read as soon as the value stands.
  expect(await readPlace()).toBe(100);
});

test("what an error takes out of a page that was just filled goes on with the next one", async () => {
  await panel.evaluate(
    `received.find(({ type }) => type === "morvint-page-keeps-fields").port.onmessage = ({ data }) =>
      received.push({ type: "fields", fields: data.fields })`,
  );
  await page.evaluate(
    "document.body.innerHTML = '<form><label for=sum>Sum</label><input id=sum></form>'",
  );
  // Once the field is out of the page, its label no longer belongs to it. "Sum" can then come from
  // nothing but the name noted at the fill.
  const name = JSON.stringify(["text", "sum", null, null, null, "Sum", false]);
  const fields = [{ name, value: "500", hasFocus: true }];
  await post({ type: "morvint-fill-fields", fields, scrollY: 0 });
  await expect.poll(() => page.locator("input").inputValue()).toBe("500");
  await page.evaluate("document.body.replaceChildren()");
  await panel.evaluate("document.querySelector('iframe').src += '?again'");
  const told = await panel.waitForFunction(`received.find(({ type }) => type === "fields")`);
  // A filled field has the time -Infinity, and so has pressedAt before any press. Taken-out fields
  // are kept where their time is equal or later, so this one is told. As the last one typed, it
  // counts as focused.
  expect(await told.jsonValue()).toMatchObject({ fields });
});

test("what is typed in a page that looks otherwise than the former one goes on with the next one", async () => {
  await panel.evaluate(
    `received.find(({ type }) => type === "morvint-page-keeps-fields").port.onmessage = ({ data }) =>
      received.push({ type: "fields", look: data.look ?? null, values: data.fields.map(({ value }) => value) })`,
  );
  await page.evaluate("document.body.innerHTML = '<input name=sum>'");
  const name = JSON.stringify(["text", null, "sum", null, null, false]);
  // The look 1 stands for a page unlike this one, so the fill keeps waiting and "500" remains
  // among the missing fields.
  await post({
    type: "morvint-fill-fields",
    fields: [{ name, value: "500", hasFocus: false }],
    scrollY: 0,
    look: 1,
  });
  await handled();
  await page.fill("input", "300");
  await panel.evaluate("document.querySelector('iframe').src += '?again'");
  const told = await panel.waitForFunction(`received.find(({ type }) => type === "fields")`);
  // Typing drops the missing fields because they came with a look. Else "500" would follow "300",
  // with the look of the former page.
  expect(await told.jsonValue()).toMatchObject({ look: null, values: ["300"] });
});

test("tells what is typed before an update, which may keep the page busy with an error, and not once it may be sent", async () => {
  await panel.evaluate(
    `received.find(({ type }) => type === "morvint-page-keeps-fields").port.onmessage = ({ data }) =>
      received.push({ type: "fields", values: data.fields.map(({ value }) => value) })`,
  );
  await page.evaluate("document.body.innerHTML = '<input name=sum><button>Pay</button>'");
  await page.fill("input", "500");
  // The page would take it back after three seconds.
  await page.evaluate(`{
    const start = setTimeout;
    setTimeout = (run, ms) => (ms === 3000 ? 0 : start(run, ms));
  }`);
  // Announces an update as Vite does. The typed text is told at once, not when the page ends.
  await page.evaluate("console.debug('[vite] hot updated: /menu.js')");
  const readTold = () =>
    panel.evaluate(`received.filter(({ type }) => type === "fields").map(({ values }) => values)`);
  await expect.poll(readTold).toEqual([["500"]]);
  // The press may send the text, so an empty list takes back what was told. With the timer of
  // three seconds switched off, nothing but the click can cause it.
  await page.click("button");
  await expect.poll(readTold).toEqual([["500"], []]);
});

test("knows a field by its label, whatever stands in it", async () => {
  await panel.evaluate(
    `received.find(({ type }) => type === "morvint-page-keeps-fields").port.onmessage = ({ data }) =>
      received.push({ type: "fields", fields: data.fields })`,
  );
  // React writes the text between the tags, too.
  await page.evaluate(`document.body.innerHTML =
    '<label>Note <textarea oninput="textContent = value"></textarea></label>'`);
  // The handler writes the text into the textarea, and so into the label, too. Read plainly, the
  // label would be "Note Two chairs", and the empty field of the next page would not match.
  await page.fill("textarea", "Two chairs");
  await panel.evaluate("document.querySelector('iframe').src += '?again'");
  const told = await panel.waitForFunction(`received.find(({ type }) => type === "fields")`);
  const name = JSON.stringify(["textarea", null, null, null, null, "Note", false]);
  expect(await told.jsonValue()).toMatchObject({ fields: [{ name, value: "Two chairs" }] });
});

test("fills the fields of a page that has taken long to load", async () => {
  // The fill is tried anew every 50 ms for up to 10 seconds. At rest, the clock does not reach
  // that end before the field is there.
  await stopClock();
  const name = JSON.stringify(["text", null, "sum", null, null, false]);
  const fields = [{ name, value: "500", hasFocus: false }];
  await post({ type: "morvint-fill-fields", fields, scrollY: 0 });
  await handled();
  await page.evaluate("document.body.innerHTML = '<input name=sum>'");
  await expect.poll(() => page.locator("[name=sum]").inputValue()).toBe("500");
});

// In the first row the select has no option "Anna". In the second, row1 and row2 are both named
// "row#", and neither can be told from the other. Either way one told value has no place, and so
// "sum" is not filled either.
test.each([
  ["a customer is missing among the options", "<input name=sum><select name=to></select>"],
  ["the rows may have moved", "<input name=sum><input name=row1><input name=row2>"],
])("fills no field of a new page where %s", async (_, html) => {
  await page.evaluate(`document.body.innerHTML = ${JSON.stringify(html)}`);
  // The names are as the former page told them.
  const name = (type: string, text: string) =>
    JSON.stringify([type, null, text, null, null, false]);
  const fields = [
    { name: name("text", "sum"), value: "500", hasFocus: false },
    html.includes("row")
      ? { name: name("text", "row#"), value: "3", hasFocus: false }
      : { name: name("select-one", "to"), value: "Anna", hasFocus: false },
  ];
  await post({ type: "morvint-fill-fields", fields, scrollY: 0 });
  await handled();
  expect(await page.locator("[name=sum]").inputValue()).toBe("");
  // A missing field that held nothing does not hold up the others. The new message also ends the
  // tries for the former one, and "500" now arrives, so the second field alone had stopped it.
  fields[1] = { name: name("text", "emptied before it went"), value: "", hasFocus: false };
  await post({ type: "morvint-fill-fields", fields, scrollY: 0 });
  await expect.poll(() => page.locator("[name=sum]").inputValue()).toBe("500");
});
