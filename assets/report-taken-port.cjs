// Runs first in each Node program of an app, also in one of years ago. Express and others handle the error of a taken
// port as if they listened: the server says so, and ends or waits. This tells the truth once it has found no other port.
"use strict";
const { writeSync } = require("fs");
const { Server } = require("net");

const nextTryMs = 2000;

/** The first port that was missed since a server has last begun to listen. */
let taken = 0;
/** Many tools look for a free port before they listen there, and some end when it is not the one they want. */
let hasFreePort = false;

function tell() {
  if (taken === 0) return;
  const line = `EADDRINUSE: another server already listens on port ${taken}\n`;
  taken = 0;
  try {
    writeSync(2, line);
  } catch {
    // Nobody reads it any more.
  }
}
process.on("exit", tell);

const { emit } = Server.prototype;
Server.prototype.emit = function (...args) {
  const [event, error] = args;
  const isHandled = emit.apply(this, args);
  if (event === "listening") {
    hasFreePort = true;
    // Who only looks closes the server at once.
    if (this.listening) taken = 0;
  }
  if (event === "error" && isHandled && error && error.code === "EADDRINUSE" && error.port) {
    // What has listened before is another server, such as the one that tells pages of updates.
    hasFreePort = false;
    if (taken === 0) taken = error.port;
    setTimeout(() => hasFreePort || tell(), nextTryMs).unref();
  }
  return isHandled;
};
