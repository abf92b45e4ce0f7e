/** What the formulas read: numbers, texts, dates, empty cells and errors. */
export const data: (string | number | boolean | Date | { formula: string } | null)[][] = [
  [7, "apple", 10, new Date("2026-03-15"), "North"],
  [-2.5, "Banana", 20.5, new Date("2026-01-31"), "South"],
  ["abc", "cherry", null, new Date("2024-02-29"), "North"],
  ["12", "apricot", -5, new Date("2025-12-24T18:00Z"), "south"],
  [null, "a*b", 7, new Date("2026-03-20"), "East"],
  [new Date("2026-03-15"), null, "text", null, "North"],
  [true, "Apple pie", 100, new Date("2027-07-04"), null],
  [{ formula: "NA()" }, "12", 33, "soon", "West"],
  [{ formula: '""' }, "x", 20.5, new Date("2026-06-30"), "North"],
  [0, "zebra", 4, new Date("2026-06-15"), "South"],
];

/** "?" stands for each cell of column A in turn. */
const ofOneValue = `?+1 -? ?% ?&"x" ?=0 ?="" ?=FALSE ?>"a" ?<5 ?*2
  ABS(?) SIGN(?) INT(?) SQRT(?) EXP(?) LN(?) LOG10(?) LOG(?) TRUNC(?) ROUND(?,1) ROUNDUP(?,0) ROUNDDOWN(?,0)
  CEILING(?,2) FLOOR(?,2) MOD(?,3) POWER(?,2) SUM(?) SUM(?,1) PRODUCT(?,2) AVERAGE(?) AVERAGE(?,1)
  COUNT(?) COUNTA(?) COUNTBLANK(?) MIN(?) MAX(?,3) MEDIAN(?,2)
  IF(?,1,2) IFERROR(?,"e") IFNA(?,"n") AND(?,TRUE) OR(?,FALSE) NOT(?) ISBLANK(?) ISNUMBER(?) ISTEXT(?)
  ISERROR(?) ISNA(?) IFS(?=7,"seven",TRUE,"other") SWITCH(?,7,"seven","abc","text","none")
  LEN(?) UPPER(?) LOWER(?) PROPER(?) TRIM(?) LEFT(?,2) RIGHT(?,2) MID(?,2,1) EXACT(?,"abc") REPT(?,2)
  VALUE(?) SUBSTITUTE(?,"b","-") REPLACE(?,1,1,"-") FIND("b",?) SEARCH("B",?) TEXT(?,"0.00")
  CONCATENATE(?,"-") CONCAT(?,1) TEXTJOIN(",",TRUE,?,"z")
  YEAR(?) MONTH(?) DAY(?) HOUR(?) MINUTE(?) SECOND(?) WEEKDAY(?) WEEKDAY(?,2) EDATE(?,1) EOMONTH(?,0)
  DAYS(?,1) DATEVALUE(?)
  COUNTIF(A1:A10,?) COUNTIF(C1:C10,?) SUMIF(A1:A10,?,C1:C10) MATCH(?,A1:A10,0) CHOOSE(?,1,2,3)
  VLOOKUP(?,A1:C10,3,FALSE) XLOOKUP(?,A1:A10,C1:C10,"none") SUMPRODUCT(?,2) LARGE(?,1) SMALL(?,1)`
  .split(/\s+(?![^(]*\))/)
  .filter(Boolean);

/**
 * One formula to a line; trim takes off the outer line breaks, and an empty line in between would
 * become an empty formula. Some results depend on the place in the list, because compare.ts puts
 * the formulas themselves in column K. INDEX(C1:M20,3,9) is the ninth column from C in row 3, so
 * K3, which holds A3+1, the third formula of all. COUNTBLANK(K1:M30) reads the first thirty
 * results, and ROW() gives the row that its own formula stands in. Formulas put in front of these
 * change what they are compared on.
 */
const others = String.raw`
-2^2
2^3^2
2^-1
-3%
50%%
10-2-3
2+3*4&"x"
1=1=TRUE
"a"&1+1
"say ""hi"""
0.1+0.2=0.3
0.3-0.1-0.2
1/3
1/0
0^0
(-8)^(1/3)
"5"+1
"7%"+0
"a"<"B"
"a"="A"
1<"1"
TRUE>"z"
1E3+.5
D1-D2
D1+30
SUM(C1:C10)
SUM(A1:A7)
SUM(A1:A10)
SUM(C:C)
SUM(1,,2)
SUM("5",TRUE)
AVERAGE(C1:C10)
AVERAGE(B1:B3)
COUNT(A1:D10)
COUNT(C:C)
COUNTA(A1:D10)
COUNTBLANK(A1:D10)
COUNTBLANK(K1:M30)
SUMPRODUCT(C9:M9*B10:L10)
INDEX(C1:M20,3,9)
MIN(C1:C10)
MAX(C1:C10)
MIN(B1:B3)
MIN(D1:D10)
MEDIAN(C1:C10)
PRODUCT(C1:C2)
STDEV(C1:C10)
STDEV.S(C1:C10)
STDEV.P(C1:C10)
LARGE(C1:C10,2)
SMALL(C1:C10,2)
LARGE(C1:C10,20)
RANK(20.5,C1:C10)
RANK(20.5,C1:C10,1)
RANK.EQ(7,C1:C10)
RANK(8,C1:C10)
SUMPRODUCT(C1:C5,C6:C10)
SUBTOTAL(9,C1:C10)
SUBTOTAL(109,C1:C5,C7:C8)
SUBTOTAL(1,C1:C10)
SUBTOTAL(2,B1:C10)
SUBTOTAL(103,B1:C10)
SUBTOTAL(4,C1:C10)
SUBTOTAL(5,C1:C10)
SUMPRODUCT((E1:E10="north")*C1:C5)
SUMPRODUCT((E1:E5="north")*(C1:C5))
SUMPRODUCT((E1:E5="north")*(C1:C5>5))
SUMPRODUCT(--(LEFT(B1:B5)="a"))
SUMPRODUCT(C1:C3,C1:C2)
COUNTIF(C1:C10,">10")
COUNTIF(A1:A10,">1")
COUNTIF(C1:C10,"<>7")
COUNTIF(C1:C10,7)
COUNTIF(B1:B10,"a*")
COUNTIF(B1:B10,"*a*")
COUNTIF(B1:B10,"a~*b")
COUNTIF(B1:B10,"?pple*")
COUNTIF(B1:B10,"<>a*")
COUNTIF(B1:B10,"12")
COUNTIF(B1:B10,12)
COUNTIF(B1:B10,">b")
COUNTIF(B1:B10,"")
COUNTIF(B1:B10,"<>")
COUNTIF(B1:B10,"=")
COUNTIF(A1:A10,"")
COUNTIF(A1:A10,"<>")
COUNTIF(A1:A10,"#N/A")
COUNTIF(A1:A10,TRUE)
COUNTIF(D1:D10,">2026-03-01")
COUNTIF(D1:D10,">"&D1)
COUNTIF(E1:E10,"north")
COUNTIFS(E1:E10,"north",C1:C10,">5")
COUNTIFS(E1:E10,"north",C1:C9,">5")
SUMIF(E1:E10,"north",C1:C10)
SUMIF(E1:E10,"n*",C1)
SUMIF(C1:C10,">5")
SUMIF(D1:D10,">="&DATE(2026,3,1),C1:C10)
SUMIFS(C1:C10,E1:E10,"north",D1:D10,"<"&D7)
SUMIFS(C1:C10,E1:E10,"<>north")
AVERAGEIF(E1:E10,"south",C1:C10)
AVERAGEIF(E1:E10,"none",C1:C10)
AVERAGEIFS(C1:C10,E1:E10,"north",C1:C10,">0")
MINIFS(C1:C10,E1:E10,"north")
MAXIFS(C1:C10,E1:E10,"north")
MAXIFS(C1:C10,E1:E10,"none")
VLOOKUP("cherry",B1:C10,2,FALSE)
VLOOKUP("CHERRY",B1:C10,2,FALSE)
VLOOKUP("ban*",B1:C10,2,FALSE)
VLOOKUP("none",B1:C10,2,FALSE)
VLOOKUP("cherry",B1:C10,3,FALSE)
VLOOKUP("cherry",B1:C10,0,FALSE)
VLOOKUP(25,H1:I4,2)
VLOOKUP(25,H1:I4,2,TRUE)
VLOOKUP(5,H1:I4,2)
HLOOKUP(7,A1:E3,2,FALSE)
MATCH("cherry",B1:B10,0)
MATCH(25,H1:H4)
MATCH(25,H1:H4,1)
MATCH(20,H1:H4,0)
MATCH(21,H1:H4,0)
MATCH("a?ricot",B1:B10,0)
INDEX(B1:B10,3)
INDEX(A1:E10,2,3)
INDEX(A1:E10,20,3)
INDEX(A1:E1,5)
SUM(INDEX(A1:C2,0,3))
SUM(IF(1>2,C1:C2,C4:C5))
SUM(CHOOSE(2,C1:C2,C4:C5))
0^-1
INDEX(C1:C10,MATCH("cherry",B1:B10,0))
INDEX(C1:C10,MATCH("apricot",B1:B10,0))
XLOOKUP("cherry",B1:B10,E1:E10)
XLOOKUP("none",B1:B10,E1:E10)
XLOOKUP("none",B1:B10,E1:E10,"?")
CHOOSE(2,"a","b")
CHOOSE(3,"a","b")
ROW()
ROW(C5)
COLUMN(C5)
ROWS(A1:C5)
COLUMNS(A1:C5)
IF(1>2,"a")
IF(TRUE,,5)
IF("abc",1,2)
IF("TRUE",1,2)
IFERROR(1/0,"none")
IFERROR(VLOOKUP("none",B1:C10,2,FALSE),0)
IFS(FALSE,1)
SWITCH(3,1,"a",2,"b")
SWITCH(3,1,"a",2,"b","c")
AND(A1:A2)
AND(1,0)
OR(0,0)
AND("x")
NOT(0)
TRUE()
LEFT("abc")
LEFT("abc",-1)
LEFT("abc",9)
RIGHT("abc",0)
RIGHT("abc",5)
MID("abcdef",3,2)
MID("abcdef",9,2)
MID("abcdef",0,2)
TRIM("  a   b ")
PROPER("o'neil mc-donald 2nd")
FIND("c","abcabc",4)
FIND("C","abc")
SEARCH("b?a","abcaba")
SEARCH("z","abc")
FIND("","abc")
SUBSTITUTE("abcabc","b","x",2)
SUBSTITUTE("abcabc","","x")
REPLACE("abcdef",2,3,"X")
REPT("ab",3)
REPT("ab",-1)
EXACT("a","A")
LEN("")
VALUE("1,234.5")
VALUE("$1,000")
VALUE("50%")
VALUE("2026-03-15")
VALUE("x")
CONCATENATE("a",1,TRUE)
CONCAT(E1:E3,"!")
TEXTJOIN("-",TRUE,E1:E10)
TEXTJOIN("-",FALSE,E1:E10)
1.5&""
1/3&""
100000000000&""
0.00001&""
TEXT(1234.5,"#,##0.00")
TEXT(1234.5,"$#,##0.00")
TEXT(-1234.5,"$#,##0.00")
TEXT(0.256,"0%")
TEXT(0.256,"0.0%")
TEXT(35.714,"0.0")
TEXT(1234567,"#,##0")
TEXT(5,"000")
TEXT(D1,"yyyy-mm-dd")
TEXT(D1,"mmm d, yyyy")
TEXT(D1,"mmmm yyyy")
TEXT(D1,"dddd")
TEXT(D1,"ddd d mmm")
TEXT(D1,"m/d/yyyy")
TEXT(D4,"h:mm AM/PM")
TEXT(D4,"hh:mm")
TEXT(-5,"0;(0)")
TEXT(0,"0;-0;""none""")
TEXT("abc","0.00")
TEXT(2.5,"0")
TEXT(3.5,"0")
TEXT(1.005,"0.00")
ROUND(2.5,0)
ROUND(-2.5,0)
ROUND(1.005,2)
ROUND(2.675,2)
ROUND(1234,-2)
ROUNDUP(1.1,2)
ROUNDUP(-1.21,1)
ROUNDDOWN(19.99,2)
ROUNDDOWN(-1.29,1)
TRUNC(-1.9)
TRUNC(4.35*100)
INT(-1.5)
INT(4.35*100)
MOD(-1,3)
MOD(1,-3)
MOD(5,0)
MOD(5.5,1.1)
MOD(10.5,3)
POWER(2,10)
POWER(-8,1/3)
POWER(0,0)
POWER(0,-1)
SQRT(-4)
CEILING(2.1,0.5)
CEILING(-2.1,-1)
CEILING(5,0)
FLOOR(2.9,0.5)
FLOOR(5,0)
LOG(8,2)
LOG(1000)
LOG(5,1)
PI()
PMT(0.05/12,360,-200000)
PMT(0,12,1200)
PMT(0.01,12,1000,500,1)
DATE(2026,3,15)
DATE(2026,14,1)
DATE(2026,3,0)
DATE(2024,2,30)
DATE(99,1,1)
TIME(14,30,0)
TIME(25,0,0)
EDATE(D2,1)
EDATE(D3,12)
EDATE(D2,-2)
EOMONTH(D1,1)
EOMONTH(D1,-13)
DAYS(D1,D2)
DATEDIF(D2,D1,"d")
DATEDIF(D2,D1,"m")
DATEDIF(D3,D1,"y")
DATEDIF(D3,D1,"ym")
DATEDIF(D1,D2,"d")
NETWORKDAYS(D2,D1)
NETWORKDAYS(D1,D2)
NETWORKDAYS(D1,D5,D5)
WORKDAY(D1,10)
WORKDAY(D1,-10)
WORKDAY(D1,5,D5)
WEEKDAY(D1,3)
YEAR(TODAY())-YEAR(NOW())
TODAY()-INT(NOW())
DATEVALUE("3/15/2026")
HOUR(D4)
NA()
LEN(A5)
A5&"x"
'Other sheet'!A1*2
SUM('Other sheet'!A1:A3)
Other!A1
`
  .trim()
  .split("\n");

/**
 * The index here is the row in the sheet less one, and compare.ts pairs formulas with results by
 * it. Each pattern of one value takes ten places, one for each row of the data: the second
 * pattern, with A3, has index 10 + 2 = 12, so K13 holds -A3. The other formulas follow untouched,
 * so the "?" in COUNTIF(B1:B10,"?pple*") stays a wildcard. The reasons in known-differences.ts
 * name cells such as A4 and A7, so moving a row of the data changes which formulas they cover.
 */
export const formulas: string[] = [
  ...ofOneValue.flatMap((formula) => data.map((_, row) => formula.replaceAll("?", `A${row + 1}`))),
  ...others,
];

/** In columns H and I. */
export const lookupTable = [
  [10, "ten"],
  [20, "twenty"],
  [30, "thirty"],
  [40, "forty"],
];
