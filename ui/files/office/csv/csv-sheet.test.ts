/*
 * Checks above all that a CSV file which is opened, edited and written again differs only in what
 * was edited. `openCsv` finds the dialect, builds a session much as the CSV editor does, and
 * returns it with a function that gives the text to save. The tests set cells, then compare this
 * text or the values of formulas. Reading, typing and writing depend on the user's country, so a
 * test that needs a certain one sets it before it opens the file.
 */
import { expect, onTestFinished, test } from "vitest";
import { placeCells } from "#bridge/shared/office/formula/sheet.ts";
import { computeWorkbook, openWorkbook } from "#bridge/shared/office/formula/recalculate.ts";
import { setUserCountry, userForms } from "#bridge/shared/office/local-forms.ts";
import { SpreadsheetSession } from "../spreadsheet/session.ts";
import { csvDialect, readCsvSheet, readTypedAmount, writeCsvSheet } from "./csv-sheet.ts";

function openCsv(text: string, filePath = "a.csv") {
  const dialect = csvDialect(filePath, text);
  const session = new SpreadsheetSession({
    initialSheets: [readCsvSheet(text, dialect)],
    allowMultipleSheets: false,
    allowFormatting: false,
    readTyped: (typed) => readTypedAmount(typed, dialect),
    onSave: async () => undefined,
  });
  // Sheet and values are looked up at each call, so a test can edit and write in turns. The
  // dialect stays that of the opened text.
  return { session, write: () => writeCsvSheet(session.sheet, session.values, dialect) };
}

// Path, text, expected text and what is typed into A1, by default a formula that is written as its
// value, 2. The edited row is put together anew, with quotes by the kind of each field: `id;"b"`
// above `"A";1,50` becomes `2;"b"`, since two of three texts have quotes and the number has none.
// Rows left alone can reuse the line they were read from.
test.each([
  ["a.csv", 'id,"a,""b"""\r\n007,"x\ny"\r\n', '2,"a,""b"""\r\n007,"x\ny"\r\n'],
  ["a.tsv", "id\t1,5\n\n=FOO(1)\n", "2\t1,5\n\n=FOO(1)\n"],
  ["a.csv", '"id, old";Price\nA;1,5\n', "2;Price\nA;1,5\n"],
  ["a.csv", "", "2\n"],
  ["a.csv", 'id,"b\nc"\r\nA,1\r\n', '2,"b\nc"\r\nA,1\r\n'],
  // As Excel for the Mac writes it.
  ["a.csv", 'id;"b\nc"\rA;1\r\rB;2\r', '2;"b\nc"\rA;1\r\rB;2\r'],
  // As banks write them: everything in quotes, or texts only, and a heading of fewer fields.
  ["a.csv", '"id";"b"\n"A";"1,50"\n"";""\n"B";""\n', '"2";"b"\n"A";"1,50"\n"";""\n"B";""\n'],
  ["a.csv", 'id;"b"\n"A";1,50\n', '2;"b"\n"A";1,50\n'],
  ["a.csv", 'id;b;c\n"01";"A";1\nB;" C ";"2"\n', '2;b;c\n"01";"A";1\nB;" C ";"2"\n'],
  // As a database writes a text without letters, and none.
  ["a.csv", 'id,"",,x\nA,,,\n', '2,"",,x\nA,,,\n'],
  ["a.csv", 'id,"",,""\n', '2,"",,""\n'],
  ["a.csv", 'id;"04"\n"01";1\n"02";2\n', '2;"04"\n"01";1\n"02";2\n'],
  ["a.csv", "id;b\r\n\r\nA;1", "2;b\r\n\r\nA;1"],
  ["a.csv", "id;b\nA;\n;\n\n\n", "2;b\nA;\n;\n\n\n"],
  ["a.csv", "id;b\n\nA;1;;\nB;2;;\n", "2;b\n\nA;1;;\nB;2;;\n"],
  ["a.csv", '"id";"b"\n\n"1";""\n"3";""\n', '"2";"b"\n\n"1";""\n"3";""\n'],
  ["a.csv", "id,12/31/2026,2026-12-01\n", "2,12/31/2026,2026-12-01\n"],
  [
    "a.csv",
    `id,b${",c".repeat(26)}\n"A",b${",c".repeat(26)}\n`,
    `2,b${",c".repeat(26)}\n"A",b${",c".repeat(26)}\n`,
  ],
  // As input methods write it.
  ["a.csv", "id;b\nA;1,5\n", "1280,5;b\nA;1,5\n", "１，２８０．５"],
  ["a.csv", "id,b\nA,1.5\n", "12%,b\nA,1.5\n", "12％"],
  ["a.csv", "id,b\nA,1.5\n", "１号,b\nA,1.5\n", "１号"],
  ["a.csv", "id,b\nA,１０１\n", "12,b\nA,１０１\n", "１２"],
])("%s with %j keeps all but the edited cell", (path, text, expected, typed = "=1+1") => {
  const { session, write } = openCsv(text, path);
  session.setText({ row: 0, col: 0 }, typed);
  expect(write()).toBe(expected);
});

test("a new row of a database's table has no values, rather than empty texts", () => {
  const { session, write } = openCsv('id,note,cost\nA,"",1\n');
  // The other cells of the new row are blank ones, not the quoted empty field above. Since texts
  // stand without quotes here, `csvDialect` drops its count of quoted empty fields, and the row
  // ends in bare commas.
  session.setText({ row: 2, col: 0 }, "B");
  expect(write()).toBe('id,note,cost\nA,"",1\nB,,\n');
});

test("a date that is typed below a bank's list is written as those, not as the period above it", () => {
  const { session, write } = openCsv("12/31/2026,x\n2026-12-01,1\n");
  session.setText({ row: 2, col: 0 }, "2026-12-02");
  // The column is searched from its end, so 2026-12-01 is found before 12/31/2026.
  expect(write()).toBe("12/31/2026,x\n2026-12-01,1\n2026-12-02,\n");
});

test("a day without its year, typed below others, is written as they are", () => {
  const { session, write } = openCsv("Day,x\n2026-01-14,1\n");
  for (const [row, text] of ["1/15", "Jan 16"].entries())
    session.setText({ row: row + 2, col: 0 }, text);
  // A date without a year gets the current one, so the expected text has to ask the clock, too.
  const year = new Date().getFullYear();
  expect(write()).toBe(`Day,x\n2026-01-14,1\n${year}-01-15,\n${year}-01-16,\n`);
});

// Two lines of a file, then the third that is expected for 10 January 2027 and 7500. In the third
// case the 5 of 5/12/26 has no zero before it, so the format is d/m/yyyy; the year gets four
// digits all the same.
test.each([
  ["05/12/2026;15.000F\n05/12/2026;1.250,50\n", "10/01/2027;7500"],
  ["2026/12/05;15.000F\n2026/12/18;1.250,50\n", "2027/01/10;7500"],
  ["5/12/26;15.000F\n18/12/26;1.250,05\n", "10/1/2027;7500"],
  ["05-avr-27;15 000F\n06-mai-27;1 250,50\n", "10-janv-2027;7 500"],
  ["05/avr/2027;15 000F\n06/mai/2027;1 250,50\n", "10/janv/2027;7 500"],
  ["05-MAY-27,1250.50\n06-MAY-27,12.50\n", "10-Jan-2027,7500"],
  ['12/18/2026,"$1,250.50"\n01/05/2027,$12.50\n', "01/10/2027,7500"],
])("a date that is typed below %j is written as the dates there", (text, written) => {
  // The country is shared by all tests of the module, so the old one is noted first and put back
  // even when an expectation fails.
  const { locale } = userForms;
  setUserCountry("fr-SN");
  onTestFinished(() => setUserCountry(locale));
  const { session, write } = openCsv(text);
  session.setText({ row: 2, col: 0 }, "10/01/2027");
  // The space goes wherever the file's own signs would not read this as 7500.
  session.setText({ row: 2, col: 1 }, "7 500");
  expect(write().split("\n")[2]).toBe(written);
});

test("a date that an American types into a German file without any is the same day when it is read again", () => {
  const { locale } = userForms;
  setUserCountry("en-US");
  onTestFinished(() => setUserCountry(locale));
  const { session, write } = openCsv("A;12,5\nB;7,5\n");
  session.setText({ row: 0, col: 2 }, "2/1/2027");
  // The file has no date to follow, and its forms read 2/1/2027 as another day or none, so the
  // year goes first. B gets an empty field for the new column.
  expect(write()).toBe("A;12,5;2027-02-01\nB;7,5;\n");
  expect(openCsv(write()).session.values[0]?.[2]).toBe(session.values[0]?.[2]);
});

test("a date that is typed with its time keeps that among others", () => {
  const { locale } = userForms;
  setUserCountry("en-GB");
  onTestFinished(() => setUserCountry(locale));
  const { session, write } = openCsv("2026-01-20 08:00:07\n");
  for (const [row, time] of ["09:10:11", "00:00:00", "21:59:59", "9:10"].entries())
    session.setText({ row: row + 1, col: 0 }, `21/01/2026 ${time}`);
  // Seconds appear only where they were typed: 9:10 has one colon and becomes 09:10.
  expect(write().replaceAll("2026-01-21 ", "")).toBe(
    "2026-01-20 08:00:07\n09:10:11\n00:00:00\n21:59:59\n09:10\n",
  );
});

test("a replacement in foreign dates leaves their times, also midnight", () => {
  const { locale } = userForms;
  setUserCountry("en-GB");
  onTestFinished(() => setUserCountry(locale));
  const { session, write } = openCsv("01/20/2025 00:00:00,a\n01/21/2025 12:30:00,b\n");
  // The grid holds the dates as the user's country writes them, not as the file does.
  for (const [row, [cell]] of session.sheet.grid.slice(0, 2).entries())
    session.setText({ row, col: 0 }, (cell?.text ?? "").replace("/2025", "/2026"));
  // Both dates are edited now, so the column has none left as it was read, and the format of the
  // file's first date applies.
  expect(write()).toBe("01/20/2026 00:00:00,a\n01/21/2026 12:30:00,b\n");
  session.setText({ row: 0, col: 1 }, "=A1+1");
  expect(write()).toContain("01/20/2026 00:00:00,01/21/2026 00:00\n");
});

test("a small file with billions of cells is refused at once", () => {
  // Some 48,000 characters, but 16,001 lines by 16,001 columns: about 256 million cells.
  const text = `a${",".repeat(16_000)}\n${"x\n".repeat(16_000)}`;
  expect(() => csvDialect("a.csv", text)).toThrow("too large to edit here");
});

test("Japanese amounts count with their own minus, and keep it", () => {
  const { locale } = userForms;
  setUserCountry("ja-JP");
  onTestFinished(() => setUserCountry(locale));
  const text = '差異,令和8年12月31日\n"▲37,700",茶\n"21,960",▲8.4％\n';
  const dialect = csvDialect("a.csv", text);
  const sheet = readCsvSheet(text, dialect);
  const grid = placeCells(sheet.grid, [
    { row: 0, col: 0, cell: { text: "計" } },
    { row: 1, col: 1, cell: { text: "=SUM(A2:A3)" } },
  ]);
  const edited = { ...sheet, grid };
  const { values } = computeWorkbook([edited], openWorkbook([sheet]));
  // The ▲ counts as a minus: -37700 + 21960 = -15740. The result itself gets a plain one.
  expect(writeCsvSheet(edited, values.get(sheet.id) ?? [], dialect)).toBe(
    '計,令和8年12月31日\n"▲37,700",-15740\n"21,960",▲8.4％\n',
  );
});

test.each([
  ["is-IS", "Upphæð;x\n€ 3.000;1\n£ 20,50;2\n", "€ 3.100,50", "€ 3.100,50"],
  ["is-IS", "Amount,x\n€3000.00,1\n£20.50,2\n", "€ 3.100,50", "€ 3100.50"],
  ["en-US", "Amount,x\n€3000.00,1\n£20.50,2\n", "€3,100.50", '"€3,100.50"'],
  // With the sign that stands in the file.
  ["hy-AM", "Rate,x\n383.05,1\n20.50,2\n", "3100.50", "3100.50"],
  ["hy-AM", "Rate,x\n€383.05,1\n20.50,2\n", "€3100.50", "€3100.50"],
])("in %s, %j counts a typed %s as when it is read again", (country, text, typed, written) => {
  const { locale } = userForms;
  setUserCountry(country);
  onTestFinished(() => setUserCountry(locale));
  const { session, write } = openCsv(text);
  session.setText({ row: 1, col: 0 }, typed);
  session.setText({ row: 0, col: 1 }, "=SUM(A2:A3)");
  // 3100.5 as typed and 20.5 from the file. A decimal sign taken for one of thousands would change
  // the total.
  expect(session.values[0]?.[1]).toBe(3121);
  expect(write().split("\n")[1]).toBe(`${written}${text.includes(";") ? ";" : ","}1`);
});

test("a total of thousands has no decimals, though the comma before them could part some", () => {
  const { locale } = userForms;
  setUserCountry("es-CO");
  onTestFinished(() => setUserCountry(locale));
  const { session, write } = openCsv("Precio;x\n$12,990;1\n$4.500;1\n");
  session.setText({ row: 3, col: 0 }, "=SUM(A2:A3)");
  // Both signs part thousands here: 12990 + 4500 = 17490.
  expect(write()).toBe("Precio;x\n$12,990;1\n$4.500;1\n17490;\n");
  // What could be thousands without the sign is shown as it was read.
  session.setText({ row: 3, col: 0 }, "12,500");
  expect(write()).toBe("Precio;x\n$12,990;1\n$4.500;1\n12,5;\n");
  // An account keeps its zeros.
  setUserCountry("en-US");
  // The dialect above was found under es-CO, so the new country needs a file that is opened after
  // the change.
  const accounts = openCsv("Account,x\n");
  accounts.session.setText({ row: 1, col: 0 }, "4.100");
  expect(accounts.write()).toBe("Account,x\n4.100,\n");
});

test.each([
  ["digits", "0"],
  ["letters, as of a gene", "ACGT"],
])("a cell of long rows of %s keeps nobody waiting", (_, letters) => {
  // In microseconds and for this thread alone, so the limit is two seconds of computing, whatever
  // else the machine does.
  const start = process.threadCpuUsage();
  // The x behind the 200,000 characters lets a pattern for numbers fail only at the very end,
  // where one that backtracks would take longest.
  const { session } = openCsv(`a;b\n1,5;${letters.repeat(200_000 / letters.length)}x\n`);
  expect(session.values[1]?.[0]).toBe(1.5);
  expect(process.threadCpuUsage(start).user).toBeLessThan(2_000_000);
});
