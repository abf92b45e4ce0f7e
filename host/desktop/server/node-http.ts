/**
 * An `import` of "node:http" also loads Node's whole fetch client, which takes longer than
 * everything else that comes before the browser's start.
 */
export const http = process.getBuiltinModule("node:http");
