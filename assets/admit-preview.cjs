// Runs first in each Node program of an app, also in one of years ago. The preview shows the app's page at an address
// of its own. An API on another port often admits only the usual one: here the page comes from there for it, too.
"use strict";
const { Server } = require("net");

const preview = process.env.VELKRIN_STUDIO_PREVIEW_ORIGIN;
const admits = "access-control-allow-origin";

/** The preview's proxy knows the usual address, which may change while the API runs. */
function findUsualOrigin(whenFound) {
  require("http")
    .get(`${preview}/velkrinStudio-origin`, (answer) => {
      let text = "";
      answer.setEncoding("utf8").on("data", (piece) => (text += piece));
      answer.on("end", () => whenFound(answer.statusCode === 200 ? text : preview));
    })
    .on("error", () => whenFound(preview));
}

function admitPreview(response, usual) {
  const { writeHead } = response;
  response.writeHead = function (...args) {
    if (this.getHeader(admits) === usual) this.setHeader(admits, preview);
    const last = args.length - 1;
    const given = Object(args[last]);
    const name = Object.keys(given).find((key) => key.toLowerCase() === admits);
    if (name && given[name] === usual) args[last] = { ...given, [name]: preview };
    return writeHead.apply(this, args);
  };
}

const { emit } = Server.prototype;
Server.prototype.emit = function (...args) {
  const [event, request, response] = args;
  const { origin } = (event === "request" && Object(request).headers) || {};
  if (!origin || origin !== preview) return emit.apply(this, args);
  findUsualOrigin((usual) => {
    request.headers.origin = usual;
    admitPreview(response, usual);
    emit.apply(this, args);
  });
  return true;
};
