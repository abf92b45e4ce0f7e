// Runs first in each Node program of an app, also in one of years ago. Express and others handle the error of a taken
// port as if they listened: the server says so, and ends or waits. This tells the truth once it has found no other port.
"use strict";
const { writeSync } = require("fs");
const { Server } = require("net");

const nextTryMs = 2000;

let taken = 0;
let isListening = false;

function tell() {
  if (taken === 0 || isListening) return;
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
  if (event === "listening") isListening = true;
  const isHandled = emit.apply(this, args);
  if (event === "error" && isHandled && error && error.code === "EADDRINUSE" && error.port) {
    taken = error.port;
    setTimeout(tell, nextTryMs).unref();
  }
  return isHandled;
};
