// Runs first in each Node program of an app, also in one of years ago. The preview shows the app's page at an address
// of its own. An API on another port often admits only the usual one: here the page comes from there for it, too.
"use strict";
const { readFileSync } = require("fs");
const { Server } = require("net");

const file = process.env.VELKRIN_STUDIO_PREVIEW_FILE;
const admitted = /^(access-control-allow-origin: )(?!\*).*$/im;
/** The API has looked who asks, and may know another port of the page. */
const hasChosen = /^vary:.*\borigin\b/im;

/** The usual address of the page, and those where it is. They may change while the API runs. */
function readOrigins() {
  try {
    return readFileSync(file, "utf8").split(" ");
  } catch {
    return [];
  }
}

/**
 * Whether a server has admitted every page so far. Such a one may still ask for the page's address, to which a payment
 * returns. One that does so only for some of its paths may refuse an address that it does not know.
 */
const isOpen = new WeakMap();

/** `origin` is that of the preview, if the request is from there. */
function admit(server, response, origin) {
  const { writeHead } = response;
  response.writeHead = function (...args) {
    const result = writeHead.apply(this, args);
    // Whichever way the headers were given, they all stand here until the first part of the body is sent.
    const head = this._header || "";
    const admitsAll = /^access-control-allow-origin: \*/im.test(head);
    if (admitsAll ? !isOpen.has(server) : origin) isOpen.set(server, admitsAll);
    if (!origin) return result;
    if (admitted.test(head)) this._header = head.replace(admitted, `$1${origin}`);
    else if (hasChosen.test(head) && !/^access-control-allow-origin:/im.test(head))
      this._header = head.replace("\n", `\nAccess-Control-Allow-Origin: ${origin}\r\n`);
    return result;
  };
}

const { emit } = Server.prototype;
Server.prototype.emit = function (...args) {
  const [, request, response] = args;
  const { host, origin } = Object(request).headers || {};
  const [usual, ...others] = origin ? readOrigins() : [];
  // The page's own server, which may have parts on other ports, compares the two.
  const isOfPreview = others.includes(origin) && !origin.endsWith(`//${host}`);
  if (isOfPreview && !isOpen.get(this)) {
    request.headers.origin = usual;
    const { rawHeaders } = request;
    rawHeaders[rawHeaders.indexOf(origin)] = usual;
  }
  // A web socket has none.
  if (host && response && response.writeHead) admit(this, response, isOfPreview && origin);
  return emit.apply(this, args);
};
