/*
 * Turns the syntax trees of one or more programs into an undirected graph of declarations. A first
 * pass makes a node for each named declaration and files it under its file name and offset. A
 * second pass walks the same trees, resolves calls, imports, base types and identifiers to the
 * place of their declaration, and links the nodes found there. The first pass has to finish for
 * all files before the second begins, since a reference may lead to a file that comes later in the
 * map.
 */
import { realpathSync } from "node:fs";
import { relative } from "node:path";
import type TS from "typescript6";
import { isWithin } from "#host/base/safe-paths.ts";
import type { Compiler } from "./compiler.ts";
import type { GraphNode, GraphNodeKind, SymbolGraph } from "./symbol-graph.ts";

/**
 * A checker can answer only for trees of its own program, so the two travel together.
 */
interface AppFile {
  source: TS.SourceFile;
  checker: TS.TypeChecker;
  path: string;
}

export function buildSymbolGraph(
  ts: Compiler,
  appPath: string,
  programs: TS.Program[],
): SymbolGraph {
  // Files are compared by their real path below, so the app folder needs its real path too.
  // Otherwise an app that is itself reached through a link would lose all its files.
  const root = realpathSync(appPath);
  // Programs may share a file, which counts once.
  const files = new Map<string, AppFile>();
  for (const program of programs) {
    const checker = program.getTypeChecker();
    for (const source of program.getSourceFiles()) {
      if (findSourcePath(appPath, source.fileName) === undefined) continue;
      // A link may lead to another project, or to a file that holds secrets.
      const path = findSourcePath(root, realpathSync(source.fileName));
      // The key is the name the compiler uses, because declarations are later looked up by it; the
      // real path is only for display. If two programs hold the file, the later one replaces tree
      // and checker together.
      if (path !== undefined) files.set(source.fileName, { source, checker, path });
    }
  }
  const builder = new GraphBuilder(ts);
  for (const file of files.values()) builder.collectDeclarations(file);
  for (const file of files.values()) builder.collectReferenceEdges(file);
  return { fileNames: new Set(files.keys()), symbols: builder.symbols };
}

/** Relative to the app. Undefined for what is no source file of it. */
function findSourcePath(root: string, file: string): string | undefined {
  // The patterns below expect forward slashes, also on Windows. "src/view.tsx" and "build.mts"
  // pass, while "types/env.d.ts" matches the first pattern and is then refused by the second.
  const path = relative(root, file).replaceAll("\\", "/");
  const isSource =
    isWithin(root, file) &&
    /\.([jt]sx?|[mc][jt]s)$/.test(path) &&
    !/\.d\.[mc]?ts$|(^|\/)(node_modules|\.velkrinStudio)\//.test(path);
  return isSource ? path : undefined;
}

function connect(a: GraphNode, b: GraphNode | undefined): void {
  // A recursive function refers to itself and gets no edge for that. Neighbors are sets, so a
  // second use of the same declaration changes nothing.
  if (!b || a === b) return;
  a.neighbors.add(b);
  b.neighbors.add(a);
}

class GraphBuilder {
  readonly symbols: GraphNode[] = [];
  readonly #ts: Compiler;
  /**
   * A syntax kind that is not listed here gets no node, and what it uses is credited to the
   * declaration around it. An arrow function in a constant is therefore found as the variable, and
   * a constructor's calls belong to its class.
   */
  readonly #kinds: Map<TS.SyntaxKind, GraphNodeKind>;
  /** By file name and offset, since each program has syntax trees of its own. */
  readonly #positions = new Map<string, Map<number, GraphNode>>();

  constructor(ts: Compiler) {
    const { SyntaxKind } = ts;
    this.#ts = ts;
    this.#kinds = new Map([
      [SyntaxKind.ClassDeclaration, "class"],
      [SyntaxKind.InterfaceDeclaration, "interface"],
      [SyntaxKind.FunctionDeclaration, "function"],
      [SyntaxKind.MethodDeclaration, "method"],
      [SyntaxKind.MethodSignature, "method"],
      [SyntaxKind.VariableDeclaration, "variable"],
      [SyntaxKind.PropertyDeclaration, "property"],
      [SyntaxKind.PropertySignature, "property"],
      [SyntaxKind.TypeAliasDeclaration, "type"],
      [SyntaxKind.EnumDeclaration, "enum"],
    ]);
  }

  collectDeclarations(file: AppFile): void {
    const { source, path } = file;
    const positions = new Map<number, GraphNode>();
    this.#positions.set(source.fileName, positions);
    // The nearest declaration further out is handed down, so a method becomes a neighbor of its
    // class even with unlisted nodes between them.
    const visit = (node: TS.Node, enclosing: GraphNode) => {
      const declared = this.#describe(node, file);
      if (declared) {
        this.symbols.push(declared);
        positions.set(node.getStart(source), declared);
        connect(enclosing, declared);
      }
      this.#ts.forEachChild(node, (child) => visit(child, declared ?? enclosing));
    };
    // The file's own node goes into neither the symbols nor the positions. It can be reached only
    // as a neighbor of the file's outermost declarations, which makes any two of them two steps
    // apart.
    visit(source, { kind: "file", name: path, qualifiedName: path, ...placeOf(source, file) });
  }

  collectReferenceEdges({ source, checker }: AppFile): void {
    const positions = this.#positions.get(source.fileName);
    const visit = (node: TS.Node, outerOwner: GraphNode | undefined) => {
      // The walk finds the nodes of the first pass again by their start offset. A declaration that
      // got no node there, for want of a name, leaves its uses to the owner further out.
      const owner =
        (this.#kinds.has(node.kind) && positions?.get(node.getStart(source))) || outerOwner;
      if (owner)
        for (const used of this.#usesIn(node)) connect(owner, this.#declarationOf(used, checker));
      this.#ts.forEachChild(node, (child) => visit(child, owner));
    };
    // A declaration at a file's first token stands for the file: it owns the top level, and it is
    // what an import of the file leads to.
    visit(source, positions?.get(source.getStart()));
  }

  #describe(node: TS.Node, file: AppFile): GraphNode | undefined {
    const kind = this.#kinds.get(node.kind);
    const nameNode = kind && (node as TS.NamedDeclaration).name;
    if (!kind || !nameNode) return undefined;
    // For a method of an exported class the compiler answers something like
    // "/app/src/cart".Cart.add with the module path in quotes; cutting that off leaves Cart.add.
    // For "export default function Page" the name comes from the source text instead, so both
    // names are Page.
    const symbol = file.checker.getSymbolAtLocation(nameNode);
    // The symbol of a default export is named "default", which nobody searches for.
    const isNamed = symbol && symbol.name !== "default";
    const name = isNamed ? symbol.name : nameNode.getText(file.source);
    if (name === "" || name === "__function") return undefined;
    const qualifiedName = isNamed
      ? file.checker.getFullyQualifiedName(symbol).replace(/^".*"\./, "")
      : name;
    return { kind, name, qualifiedName, ...placeOf(node, file) };
  }

  /** What the node itself, not one of its children, calls, imports, extends or refers to. */
  #usesIn(node: TS.Node): TS.Node[] {
    const ts = this.#ts;
    // Only the called expression counts here, as the arguments are visited as children. In
    // cart.add() it stands for the member add.
    if (ts.isCallExpression(node)) return [node.expression];
    if (ts.isImportDeclaration(node)) return [node.moduleSpecifier];
    if (ts.isClassDeclaration(node) || ts.isInterfaceDeclaration(node)) {
      const bases = node.heritageClauses?.flatMap(({ types }) => types) ?? [];
      return bases.map(({ expression }) => expression);
    }
    // Identifiers of one letter, such as a type parameter T, make no edge of their own. A call has
    // no such limit, so f() still links to f.
    return ts.isIdentifier(node) && node.text.length > 1 && !this.#isDeclaredName(node)
      ? [node]
      : [];
  }

  /**
   * In "import { load as read }" the declared name is read, which is passed over, while load still
   * counts as a use.
   */
  #isDeclaredName(node: TS.Identifier): boolean {
    const parent = node.parent as TS.NamedDeclaration;
    return (
      parent.name === node && (this.#kinds.has(parent.kind) || this.#ts.isImportSpecifier(parent))
    );
  }

  #declarationOf(node: TS.Node, checker: TS.TypeChecker): GraphNode | undefined {
    const found = checker.getSymbolAtLocation(node);
    // An imported name is an alias whose declaration is the import itself. It has to be followed,
    // or the edge would end in the importing file.
    const symbol =
      found && found.flags & this.#ts.SymbolFlags.Alias ? checker.getAliasedSymbol(found) : found;
    for (const declaration of symbol?.declarations ?? []) {
      // Declarations outside the collected files, such as those of a library, are skipped. The
      // first one inside decides, even if no node starts at its offset.
      const positions = this.#positions.get(declaration.getSourceFile().fileName);
      if (positions) return positions.get(declaration.getStart());
    }
    return undefined;
  }
}

function placeOf(node: TS.Node, { source, path }: AppFile) {
  // The compiler counts lines from zero, so an offset on the third line yields 2 and becomes 3.
  const lineAt = (offset: number) => source.getLineAndCharacterOfPosition(offset).line + 1;
  return {
    filePath: path,
    startLine: lineAt(node.getStart(source)),
    endLine: lineAt(node.end),
    neighbors: new Set<GraphNode>(),
  };
}
