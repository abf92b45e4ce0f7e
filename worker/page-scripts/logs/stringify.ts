/*
 * Turns the arguments of a console call into a bounded list of texts. Plain values and functions
 * become text directly, while an object is first copied into plain data by a `BoundedCopy` of its
 * own and then written as JSON. Each text is paid for from the budget of the call, and each string
 * within a copy from that of its argument. What does not fit is cut or left out, mostly with a
 * marker in its place.
 */
import { truncateToUtf8Bytes, utf8ByteLength } from "#bridge/shared/utf8.ts";

// Whatever the app logs, the cost of a call and the size of its message stay within these.
const maxArguments = 20;
const maxArgumentBytes = 8192;
/** 64 KiB, less room for the marker of omitted arguments. */
const maxCallBytes = 65_472;
const maxTextBytes = 4096;
const maxKeyBytes = 256;
const maxDepth = 6;
const maxMembers = 50;
const maxNodes = 250;

const truncateUtf8 = (text: string, limit: number): string =>
  truncateToUtf8Bytes(text, limit, "… [console value truncated]");

export function stringifyArgs(args: readonly unknown[]): string[] {
  const texts: string[] = [];
  let bytesLeft = maxCallBytes;
  for (const arg of args.slice(0, maxArguments)) {
    // Arguments dropped here and those beyond the twentieth are counted together in the marker
    // below.
    if (bytesLeft <= 0) break;
    const text = stringifyArg(arg, Math.min(maxArgumentBytes, bytesLeft));
    bytesLeft -= utf8ByteLength(text);
    texts.push(text);
  }
  const omitted = args.length - texts.length;
  return omitted > 0 ? [...texts, `… [${omitted} arguments omitted]`] : texts;
}

function stringifyArg(arg: unknown, budget: number): string {
  try {
    if (typeof arg === "function") return truncateUtf8(describeFunction(arg), budget);
    // A big integer on its own becomes "1", but "1n" within an object, where it would else look
    // like a string of digits.
    if (typeof arg !== "object" || arg === null) return truncateUtf8(String(arg), budget);
    const copy = new BoundedCopy(budget).sanitizeValue(arg, 0);
    // The copy has counted only its strings and keys. Quotes, escapes, numbers and indentation
    // come on top, so the JSON is cut once more and may then end in the middle.
    return truncateUtf8(JSON.stringify(copy, null, 2), budget);
  } catch {
    return "[Object: unable to stringify]";
  }
}

function describeFunction({ name }: { name: string }): string {
  return `[Function ${truncateUtf8(name || "anonymous", maxKeyBytes)}]`;
}

/** Copies one argument into plain data until its budget is used up. */
class BoundedCopy {
  /**
   * Objects stay in here after they are copied, so each is copied at most once per argument.
   */
  readonly #visited = new Set<object>();
  #nodesLeft = maxNodes;
  #bytesLeft: number;

  constructor(bytes: number) {
    this.#bytesLeft = bytes;
  }

  sanitizeValue(value: unknown, depth: number): unknown {
    if (typeof value === "string") return this.#take(value);
    if (typeof value === "bigint") return this.#take(`${value}n`);
    if (typeof value === "symbol") return this.#take(value.toString());
    if (typeof value === "function") return this.#take(describeFunction(value), maxKeyBytes);
    // Numbers, booleans, null and undefined pass unchanged and cost no bytes. Their number is
    // bounded by the limits on members and nodes.
    if (typeof value !== "object" || value === null) return value;
    if (this.#bytesLeft <= 0) return "";
    if (depth >= maxDepth) return this.#take("[Maximum log depth reached]");
    if (this.#nodesLeft <= 0) return this.#take("[Log value node limit reached]");
    if (this.#visited.has(value)) return this.#take("[Circular]");
    this.#nodesLeft -= 1;
    this.#visited.add(value);

    const converted = convertToJson(value);
    // The result may have a `toJSON` of its own and is converted again. The greater depth ends a
    // chain of objects that return ever new ones.
    if (converted !== value) return this.sanitizeValue(converted, depth + 1);
    if (value instanceof Error) {
      // `message` and `stack` are usually not enumerable, so `#copyRecord` would miss them.
      const [name, message, stack] = [value.name, value.message, value.stack ?? ""].map((text) =>
        this.sanitizeValue(text, depth + 1),
      );
      return { name, message, stack };
    }
    return Array.isArray(value) ? this.#copyArray(value, depth) : this.#copyRecord(value, depth);
  }

  #copyArray(items: readonly unknown[], depth: number): unknown[] {
    // The number of nodes left is taken once, before the items use any up; the bytes are checked
    // before each item.
    const count = Math.min(items.length, maxMembers, this.#nodesLeft);
    const copy: unknown[] = [];
    while (copy.length < count && this.#bytesLeft > 0)
      copy.push(this.sanitizeValue(items[copy.length], depth + 1));
    const omitted = items.length - copy.length;
    if (omitted > 0 && this.#bytesLeft > 0)
      copy.push(this.#take(`… [${omitted} array items omitted]`));
    return copy;
  }

  #copyRecord(record: object, depth: number): unknown {
    let keys: string[];
    try {
      // On a proxy this runs the app's handler, which may throw.
      keys = Object.keys(record);
    } catch {
      return "[Object: unable to enumerate]";
    }
    const entries: [string, unknown][] = [];
    for (const key of keys.slice(0, maxMembers)) {
      if (this.#nodesLeft <= 0 || this.#bytesLeft <= 0) break;
      const name = this.#take(key, maxKeyBytes);
      // Without room for its name the property is dropped. A key that is empty from the start is
      // kept.
      if (key && !name) break;
      entries.push([name, this.#copyProperty(record, key, depth)]);
    }
    if (entries.length < keys.length && this.#bytesLeft > 0)
      entries.push(["__velkrin_studio_truncated__", "Additional keys omitted"]);
    // Defines each property, so that even a key "__proto__" becomes plain data.
    return Object.fromEntries(entries);
  }

  #copyProperty(record: object, key: string, depth: number): unknown {
    try {
      // Runs getters of the app. One that throws costs only its own property, not the whole copy.
      return this.sanitizeValue(Reflect.get(record, key), depth + 1);
    } catch {
      return "[Unable to read property]";
    }
  }

  #take(text: string, cap = maxTextBytes): string {
    // The smaller limit wins: with 100 bytes left, a key gets 100 and not 256.
    const taken = truncateUtf8(text, Math.min(cap, this.#bytesLeft));
    this.#bytesLeft -= utf8ByteLength(taken);
    return taken;
  }
}

/** Returns the object itself when it has no conversion, or one that throws. */
function convertToJson(value: object): unknown {
  // Looking `toJSON` up may run a getter of the app, just as calling it runs the app's code, so
  // both stand within the `try`.
  try {
    return "toJSON" in value && typeof value.toJSON === "function" ? value.toJSON() : value;
  } catch {
    return value;
  }
}
