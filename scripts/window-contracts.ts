import { MagicString } from "magic-string";
import { type ESTree, parseSync, Visitor } from "rolldown/utils";
import type { Plugin } from "vite";

const requests = new Set(["defineContract", "defineSend", "defineStream"]);
const hostParts = new Set(["input", "output", "invalidates", "originHandles"]);

/**
 * The host checks requests and their answers, and windows rely on that. So the built page leaves
 * out what only the host reads of a contract, and then every schema that nobody needs any more.
 */
export function leaveOutHostContracts(): Plugin {
  return {
    name: "morvint:leave-out-host-contracts",
    apply: "build",
    enforce: "pre",
    transform: {
      filter: { id: /\/bridge\/(contracts|shared)\/.+\.ts$/ },
      handler(code, id) {
        const text = new MagicString(code);
        const { program } = parseSync(id, code);
        new Visitor({
          CallExpression({ callee, arguments: [contract] }) {
            if (callee.type !== "Identifier" || !requests.has(callee.name)) return;
            if (contract?.type !== "ObjectExpression") return;
            const kept = contract.properties
              .filter((part) => !hostParts.has(nameOf(part)))
              .map(({ start, end }) => code.slice(start, end));
            text.overwrite(contract.start, contract.end, `{ ${kept.join(", ")} }`);
          },
        }).visit(program);
        // The bundler drops an unused value only where it knows that making it does nothing else.
        for (const { start, end } of topLevelValues(program))
          text.appendLeft(start, "/* @__PURE__ */ (() => (").appendRight(end, "))()");
        return { code: text.toString(), map: text.generateMap({ hires: "boundary" }) };
      },
    },
  };
}

function nameOf(part: ESTree.ObjectPropertyKind): string {
  return part.type === "Property" && part.key.type === "Identifier" ? part.key.name : "";
}

function topLevelValues({ body }: ESTree.Program): ESTree.Expression[] {
  return body
    .map((one) => (one.type === "ExportNamedDeclaration" ? one.declaration : one))
    .filter((one) => one?.type === "VariableDeclaration")
    .flatMap(({ declarations }) => declarations.map(({ init }) => init))
    .filter((init) => init !== null);
}
