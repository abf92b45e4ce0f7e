/*
 * Checks the formula engine through its entry points: sheets of typed text go in, and calculated
 * values or their shown text come out. Single formulas run below a small shared table. The tests
 * for edits take `openWorkbook` as the reference: what `computeWorkbook` derives from an earlier
 * result must equal a calculation of the whole workbook. That comparison needs cells without
 * stored results, because opening keeps those as they are. The rest covers time limits, long
 * patterns, deep chains and the shifting of references.
 */
import { expect, test } from "vitest";
import { sheetOf } from "../test-support/sheets.ts";
import { computeWorkbook, openWorkbook, recompute, type WorkbookValues } from "./recalculate.ts";
import { shiftFormulaReferences } from "./references.ts";
import { createGrid, placeCells, type SheetCell } from "./sheet.ts";
import { valueToText } from "./values.ts";

/**
 * These cells become A1:E3, and the expected results below depend on each kind of value: A2 is
 * empty, D1 is an error, D2 and D3 are numbers typed with a percent sign and a thousands
 * separator, and E3 is text under two dates. COUNT(A1:E3) is therefore 9, and COUNTA is 14 because
 * it leaves out only A2 and counts the error too.
 */
const data = [
  ["1", "apple", "10", "=1/0", "2026-03-15"],
  ["", "Banana", "20", "7%", "2026-01-31"],
  ["3", "apricot", "30", "1,200", "soon"],
];

function compute(rows: string[][]) {
  // The second sheet gives references something to reach. A case below finds it as 'my sheet', so
  // sheet names match without regard to case.
  const workbook = [sheetOf(rows), sheetOf([["other"]], "My Sheet")];
  return openWorkbook(workbook).values.get("Sheet1") ?? [];
}

// `npm run bench formulas` compares many more with LibreOffice.
test.each(
  Object.entries({
    "-2^2": "4",
    "2^3^2": "64",
    "2^-1+50%%": "0.505",
    '1+2*3&"x"="7X"': "TRUE",
    '"say ""hi"""': 'say "hi"',
    "0.1+0.2=0.3": "TRUE",
    "A2=0": "TRUE",
    "'my sheet'!A1&A1": "other1",
    "Nowhere!A1": "#REF!",
    "E1-E2": "43",
    'N(B1)+N(A1)&N(1=1)&N(F9)&"/"&SLN(1000,100,8)': "110/112.5",
    "SLN(1000,0,0)": "#DIV/0!",
    "N(D1)": "#DIV/0!",
    'TEXT(E1+30,"mmm d, yyyy")': "Apr 14, 2026",
    "SUM(C:C,,A1:A3)": "64",
    "SUM(C1:D3)": "#DIV/0!",
    "D2+D3": "1200.07",
    'RIGHT("27-28/0041",4)+1': "42",
    "COUNT(A1:E3)&COUNTA(A1:E3)": "914",
    'COUNT("5","x",1/0,)': "2",
    'COUNTIF(B1:B3,"ap*")&COUNTIF(A1:E3,">15")': "25",
    'SUMIFS(C1:C3,B1:B3,"a*",E1:E3,">2026-02-01")': "10",
    'SUMPRODUCT((B1:B3="apple")*C1:C3)': "10",
    "SUM(IF(A1=1,C1:C3,A1:A3))": "60",
    "SUMPRODUCT(1/COUNTIF(C1:C3,C1:C3))&SUMPRODUCT(SUMIF(B1:B3,B1:B2,C1:C3))": "330",
    "SUMPRODUCT(ISNUMBER(MATCH(B1:B3,B2:B3,0))*ROW(C1:C3))&SUMPRODUCT(MAX((C1:C3<30)*C1:C3))":
      "520",
    'SUM((B1:B3<>"Banana")*C1:C3)&MAX(IF(C1:C3<30,C1:C3))&COUNT(IF(A1:A3>1,1))': "40201",
    "SUM(SMALL(C1:C3,ROW(A1:A2)))&SUM(INDEX(B1:C3,0,2)*2)&SUM(INDEX(C1:C3,ROW(A2:A3)))": "3012050",
    'SUM(IF(A1=1,5,C1:C3*2))&SUM(IF(A1=2,5,C1:C3*2))&SUMPRODUCT(IFERROR(CHOOSE("x",1)*C1:C3,1))':
      "51203",
    "FILTER(C1:C3,C1:C3>10)": "Not calculated",
    'VLOOKUP("b*",B1:C3,2,FALSE)+INDEX(C1:C3,MATCH("apricot",B1:B3,0))': "50",
    'VLOOKUP("none",B1:C3,2,FALSE)': "#N/A",
    'XLOOKUP("banana",B1:B3,C1:C3)&XLOOKUP("x",B1:B3,C1:C3,"-")': "20-",
    'XLOOKUP("b*",B1:B3,C1:C3,"-",0,1)&XLOOKUP("b*",B1:B3,C1:C3,"-")': "--",
    'XLOOKUP("b*",B1:B3,C1:C3,,2)': "Not calculated",
    'IFERROR(D1,"none")': "none",
    'NETWORKDAYS(E1,E2,E1-2)&" "&WORKDAY(E1,3,E1+2)-E1&" "&WORKDAY(E1,-3,E1-2)-E1': "-29 4 -5",
    "WEEKDAY(E1)&WEEKDAY(E1,11)&WEEKDAY(E1,12)&WEEKDAY(E1,17)": "1761",
    'COUNTIF(#REF!,">5")': "#REF!",
    'SUMIF(C1:C3,">5",#REF!)': "#REF!",
    'TEXT(250/7,"0.0")&TEXT(-1234.5," $#,##0.00")': "35.7- $1,234.50",
    'ROUND(-2.5,0)&" "&ROUND(1.005,2)&" "&ROUNDDOWN(19.99,2)&" "&INT(4.35*100)':
      "-3 1.01 19.99 435",
    'TEXT(113050,"[DBNum2][$-804]")&TEXT("07","[DBNum2][$-804]0角0分")':
      "壹拾壹万叁仟零伍拾零角柒分",
    'TEXT(100005000,"[dbnum2][$-804]G/通用格式元")&TEXT(0,"[DBNum2][$-804]General")':
      "壹亿零伍仟元零",
    'TEXT(E1,"[DBNum1][$-804]yyyy年m月d日")': "Not calculated",
    'TEXT(100000000000,"[DBNum2][$-804]General")': "Not calculated",
    'TEXT(E1,"[$-411]ggge年m月d日")&TEXT(43586,"[$-411]ge.mm.dd gee")':
      "令和8年3月15日R1.05.01 R01",
    'TEXT(E1,"[$-404]ggge年m月d日")&TEXT(E1,"[$-404]e/m/d")': "中華民國115年3月15日115/3/15",
    'TEXT(46435,"[$-1060401]d mmmm yyyy")&TEXT(46435.5,"[$-1170000]B2 dd/mm/yy hh:mm;@")':
      "11 رمضان 1448 10/09/48 12:00",
    'TEXT(46435,"[$-ar-SA,117]d mmmm yyyy")': "10 رمضان 1448",
    'TEXT(1215,"[$-2000401]#,##0.000")&TEXT(1.5,"[$-407]0.00")': "1,215.0001.50",
    'TEXT("07","00.0")&TEXT("07","@")': "07.007",
    // What a spreadsheet program takes but this one does not, and what none takes.
    "XIRR(A1:A3,E1:E3)": "Not calculated",
    'IFERROR(Rate*2,"none")': "Not calculated",
    "SUM(Costs[[#This Row],[Paid]])": "Not calculated",
    "COUNTIF(Costs,1)": "Not calculated",
    'VLOOKUP(1,{1,"a;";2,"b"},2)': "Not calculated",
    "SUM(A1:INDEX(A:A,3))": "Not calculated",
    "SUM(Jan:Dec!A1,'1:2'!A1)": "Not calculated",
    "LARGE((A1:A2,C1),1)": "Not calculated",
    'SEARCH("*a*a*a*a*a*a*a*a*a*a*b",REPT("a",500))': "#VALUE!",
    '"$5"*2': "10",
    '"€5"*2': "#VALUE!",
    "IF(A1=1,A2,FOO(1))": "0",
    "FOO(1)+(": "=FOO(1)+(",
    "1+": "=1+",
    "SUM({1,2;3})": "=SUM({1,2;3})",
    "(1,2)": "=(1,2)",
    "A1:5": "=A1:5",
    "LEN()": "=LEN()",
    "A1:A2!": "=A1:A2!",
  }),
)("=%s is %s", (formula, expected) => {
  // The data fills rows 1 to 3, so the formula stands in A4 and its value is at [3][0]. A formula
  // that can't be parsed comes back as its own text, such as "=1+", while one that is understood
  // but not supported gives "Not calculated". A new row in the data would move the formula and
  // break this index.
  expect(valueToText(compute([...data, [`=${formula}`]])[3]?.[0] ?? null)).toBe(expected);
});

test("in a file, only a marked formula calculates with whole ranges", () => {
  // Without `arrayRange`, the formula in B1 takes from A1:A2 just the cell of its own row, 1*2 =
  // 2. With it, both cells are doubled before SUM adds them, 2 + 4 = 6.
  const resultOf = (arrayRange?: string) => {
    const record = { formula: "SUM(A1:A2*2)", arrayRange };
    const cell = { text: "=SUM(A1:A2*2)", loaded: { text: "=SUM(A1:A2*2)", record } };
    const sheet = sheetOf([["1"], ["2"]]);
    const grid = placeCells(sheet.grid, [{ row: 0, col: 1, cell }]);
    return openWorkbook([{ ...sheet, grid }]).values.get("Sheet1")?.[0]?.[1];
  };
  expect([resultOf(), resultOf("B1")]).toEqual([2, 6]);
});

test("what is beyond the grid counts as empty, and as no other cell", () => {
  const column = compute([
    ["=AA1+1"],
    ["=1+1"],
    ["=COUNTBLANK(B1:B9000)"],
    ["=INDEX(B1:B200,150)"],
  ]);
  // An empty cell counts as 0, so AA1+1 is 1 and INDEX gives 0 for row 150. COUNTBLANK must still
  // count 9,000 cells, though the sheet has text in four rows only.
  expect(column.slice(0, 4).map(([value]) => value)).toEqual([1, 2, 9000, 0]);
  // The rows of both ranges are counted from their own first one.
  const sums = compute([
    ["1", "10", "=SUMPRODUCT(A3:A102*B1:B100)"],
    ["2", "20"],
    ["3", "30"],
  ]);
  // A3 is paired with B1, which gives 3*10 = 30, and the later cells of A3:A102 are empty. Pairing
  // by sheet row would give A3*B3 = 90.
  expect(sums[0]?.[2]).toBe(30);
});

test("the sum of thousands of amounts has no fraction of a cent", () => {
  // Whole cents add up without rounding, since the total stays far below 2^53. That makes them an
  // exact reference, which is divided by 100 only once, at the end.
  const cents = Array.from({ length: 30_000 }, (_, index) => (index * 7919) % 1_000_003);
  const rows = cents.map((amount, index) => [String(amount / 100), index ? "" : "=SUM(A:A)"]);
  expect(compute(rows)[0]?.[1]).toBe(cents.reduce((a, b) => a + b) / 100);
});

test("every formula in a loop says so", () => {
  // A1 and B1 read each other, and A2 lies in the range that it sums. C1 only reads the loop, but
  // IFERROR must not turn the loop into 0, so it is marked as well.
  const values = compute([["=B1+1", "=A1", "=IFERROR(A1,0)"], ["=SUM(A2:A3)"], ["2"]]);
  expect([...values[0]!.slice(0, 3), values[1]![0]].map((value) => valueToText(value!))).toEqual(
    Array(4).fill("#CIRCULAR!"),
  );
});

test("a stored result counts until an input changes", () => {
  const stored = (formula: string, value: number): SheetCell => {
    const text = `=${formula}`;
    return { text, loaded: { text, record: { formula, value } } };
  };
  // They stand in C1 to F1. The stored values differ from what the cells would give, which shows
  // whether they were kept: A1:A2 adds up to 3, not 99, and B1 is empty, not 5.
  const formulas = [
    stored("SUM(A1:A2)", 99),
    stored("XIRR(A1:A2,A1:A2)", 7),
    stored("C1*2", 198),
    stored("B1", 5),
  ];
  const sheet = sheetOf([["1"], ["2"]]);
  const place = (cells: SheetCell[], from: number, grid = sheet.grid) =>
    placeCells(
      grid,
      cells.map((cell, index) => ({ row: 0, col: from + index, cell })),
    );
  const opened = openWorkbook([{ ...sheet, grid: place(formulas, 2) }]);
  const shown = ({ values }: { values: WorkbookValues }) =>
    values.get("Sheet1")![0]!.slice(2, 6).map(valueToText);
  expect(shown(opened)).toEqual(["99", "7", "198", "5"]);
  // Only A1 changes, from 1 to 10. C1 becomes 10 + 2 = 12, and E1 follows with 24. The stored 7 of
  // XIRR is out of date, and there is no calculation to replace it. F1 reads B1, which was not
  // edited, so its 5 stays.
  const grid = place([{ text: "10" }], 0, opened.workbook[0]!.grid);
  expect(shown(computeWorkbook([{ ...sheet, grid }], opened))).toEqual([
    "12",
    "Not calculated",
    "24",
    "5",
  ]);
});

test("computing only what an edit affects gives the same values as computing everything", () => {
  let seed = 1;
  // A fixed seed makes each run take the same edits, so a failure can be repeated. The product
  // stays below 2^53 and is therefore exact, and the seed can't become 0, where it would stay.
  const below = (limit: number) => (seed = (seed * 48_271) % 2_147_483_647) % limit;
  // References stay within A1:C4, the same area that the edits write to, so that formulas often
  // read each other and also form loops. Half of them have no sheet name, and "two!" differs in
  // case from the sheet "Two".
  const reference = () => `${["", "", "One!", "two!"][below(4)]}${"ABC"[below(3)]}${below(4) + 1}`;
  const formulas = [
    () => "=1+",
    () => `=-${reference()}%`,
    () => `=IF(${reference()}>4,${reference()},1)`,
    () => `=SUM(${reference()}:C4)`,
    () => `=SUMIF(A1:A3,">2",${reference()})`,
  ];
  let computed = openWorkbook(
    ["One", "Two"].map((name) => ({ id: name, name, grid: createGrid(1, 1) })),
  );
  const shown = (values: WorkbookValues) => [...values.values()].flat(2).map(valueToText).join(";");
  for (let edit = 0; edit < 1000; edit++) {
    const index = below(2);
    const sheet = computed.workbook[index]!;
    // The list has five formulas, so 5, 6 and 7 find none, and three of eight draws type a number
    // from 0 to 9 instead.
    const text = formulas[below(8)]?.() ?? String(below(10));
    const grid = placeCells(sheet.grid, [{ row: below(4), col: below(3), cell: { text } }]);
    // Each result is the start of the next edit. A value that is wrongly kept would therefore be
    // carried along until a comparison finds it.
    computed = computeWorkbook(computed.workbook.with(index, { ...sheet, grid }), computed);
    expect(shown(computed.values)).toBe(shown(openWorkbook(computed.workbook).values));
  }
});

test("an edit in a long list gives the same values as computing everything", () => {
  // Each "#" becomes the row number, and the formulas fill columns B to H. They cover ranges that
  // grow, shrink or take a whole column, and a path through the other sheet.
  const formulas = "=A#*2 =SUM(A$1:A#) =COUNTIF(A:A,A#) =SUM(A#:B#) =SUM(C#:C300) =Two!A# =F#+G1";
  const rows = Array.from({ length: 300 }, (_, row) =>
    ["1", ...formulas.split(" ")].map((cell) => cell.replaceAll("#", String(row + 1))),
  );
  const sheets = [
    sheetOf(rows),
    sheetOf(
      rows.map(() => ["=Sheet1!A9+1"]),
      "Two",
    ),
  ];
  const before = openWorkbook(sheets);
  // Both edits start from `before`, not from each other. Row 8 is A9, which every cell of Two
  // reads, so that change comes back to columns G and H of all rows. Row 250 is A251, which Two
  // doesn't read.
  for (const row of [8, 250]) {
    const grid = placeCells(sheets[0]!.grid, [{ row, col: 0, cell: { text: "5" } }]);
    const edited = sheets.with(0, { ...sheets[0]!, grid });
    expect(computeWorkbook(edited, before).values).toEqual(openWorkbook(edited).values);
  }
});

test("formulas that read cells or letters when the time is over are marked, and the others calculated", () => {
  const texts = [
    'COUNTIF(A1,"*b")',
    'MATCH("*b",A1,0)',
    'SEARCH("?b",A1)',
    'LEN(REPT("a",9))',
    'A1>"a"',
  ];
  const formulas = [
    "=SUM(A1:B2)",
    "=SUMPRODUCT(COUNTIF(A1:A2,A1:A2))",
    ...texts.map((text) => `=${text}`),
  ];
  const workbook = [sheetOf([["ab", ...formulas, "=1+1"]])];
  const { values } = openWorkbook(workbook);
  // The extra "" stands for the "=1+1" behind the formulas. With no time left, it is still
  // calculated, as it reads no cell and no letters.
  const cells = [...formulas, ""].map((_, index) => ({ sheet: 0, row: 0, col: index + 1 }));
  const [row = []] = recompute(workbook, values, cells, 0).values.get("Sheet1") ?? [];
  expect(row.slice(1, cells.length + 1).map(valueToText)).toEqual([
    ...formulas.map(() => "Not calculated"),
    "2",
  ]);
});

// After the first row, it is known where each value is.
test.each([
  ["=COUNTIF(A:A,A#)", "2 2 1 1 1 1"],
  ["=COUNTIF(A$1:A#,A#)", "1 2 1 1 1 1"],
  ["=MATCH(A#,A:A,0)", "1 1 3 4 5 5"],
  ["=VLOOKUP(A#,A:C,2,FALSE)", "a a c d e e"],
  ["=SUMIF(A:A,A#,C:C)", "3 3 3 4 5 6"],
])("the formula of each row finds its value among all rows: %s", (formula, expected) => {
  // The first two differ only in case and count as equal, hence the 2 from COUNTIF. The last two
  // look the same, but one has a single é and the other an e with a combining accent. COUNTIF and
  // SUMIF keep these apart, while MATCH and VLOOKUP find row 5 for both.
  const names = ["Ana K", "ANA k", "Ana", "12", "René", "Rene\u0301"];
  const rows = names.map((name, row) => {
    const number = String(row + 1);
    return [name, "abcdef"[row]!, number, formula.replaceAll("#", number)];
  });
  const found = compute(rows).map((row) => valueToText(row[3]!));
  expect(found.slice(0, names.length).join(" ")).toBe(expected);
});

test("a pattern is found in a long text before the user notices", () => {
  // In the first text, the first b comes after nine a's, and "b*c?e" can reach "cxe" from there,
  // so the result is 10. The second text has no b, so a search that tried every split between "*"
  // and the 200 letters would take very long before it fails.
  const [row] = compute([
    [
      '=SEARCH("b*c?e",REPT("a",9)&"bbcdcxe")',
      '=SEARCH("a*"&REPT("a",200)&"b",REPT("a",32000))',
      '=COUNTIF(A1,"*"&REPT("a",16000))',
    ],
  ]);
  expect(row?.slice(0, 3).map(valueToText)).toEqual(["10", "#VALUE!", "#VALUE!"]);
});

test("a chain of 20,000 references and endless brackets don't overflow the stack", () => {
  // The last formula reads the empty A20001 and gives 0 + 1, and each one above adds 1, up to
  // 20,000 in A1. An error anywhere in the chain would become -1 and make the result smaller.
  const chain = Array.from({ length: 20_000 }, (_, row) => [`=IFERROR(A${row + 2},-1)+1`]);
  expect(compute(chain)[0]?.[0]).toBe(20_000);
  const endless = `=${"(".repeat(50_000)}`;
  expect(compute([[endless]])[0]?.[0]).toBe(endless);
});

test.each([
  ["A1+$B$1+C$2+$D3", 1, 1, "B2+$B$1+D$2+$D4"],
  ["B2+C:C", -5, 0, "#REF!+C:C"],
  ['LOG10(a1)&"A1"', 1, 0, 'LOG10(A2)&"A1"'],
  ["Q1!A1+'FY24 plan'!A1+Table1[Q1]", 1, 0, "Q1!A2+'FY24 plan'!A2+Table1[Q1]"],
  ["[1]Prices!B2*C2", 1, 0, "[1]Prices!B3*C3"],
])("%s shifted by %i rows and %i columns is %s", (formula, rows, cols, expected) => {
  // Parts behind "$" stay, and a row above the first gives #REF!. Only real references move:
  // LOG10, the quoted "A1", the sheet Q1 and the column in Table1[Q1] look like cells but keep
  // their text.
  expect(shiftFormulaReferences(formula, rows, cols)).toBe(expected);
});
