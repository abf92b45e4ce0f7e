/**
 * The source of a development server that is up at once. It takes its port as its last argument,
 * and writes its process id to "server.pid" and its environment to "server.env".
 */
export const smallServer = (title: string) => `
const fs = require("node:fs");
const port = Number(process.argv.at(-1));
fs.writeFileSync("server.pid", String(process.pid));
fs.writeFileSync("server.env", JSON.stringify(process.env));
process.stdin.on("data", (text) => console.log("input " + JSON.stringify(String(text))));
require("node:http")
  .createServer((request, response) => {
    const { pathname, searchParams } = new URL(request.url, "http://localhost");
    if (pathname === "/ignore-sigterm") process.on("SIGTERM", () => {});
    if (pathname === "/print") process.stdout.write(searchParams.get("text"));
    if (pathname === "/crash") response.on("close", () => process.exit(7));
    if (pathname === "/unanswered") return;
    response.setHeader("content-type", "text/html");
    response.end(${JSON.stringify(`<html><head></head><body>${title}</body></html>`)});
  })
  .listen(port, () => console.log("Local: http://localhost:\\x1b[1m" + port + "\\x1b[0m/"));
`;
