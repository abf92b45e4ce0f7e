/*
 * Copies a tool's result into plain JSON data under a byte budget and notes why anything was lost.
 * The walk goes down through lists and objects, handing each child the room that is left and
 * getting back its copy with its size. One state object is shared by the whole walk and gathers
 * the reasons and the number of omitted items. If there is any reason, a record is added to the
 * copy, and the final text is then measured once more against the full limit.
 */
import { truncateStringToJsonBudget, truncateUtf8ToBytes } from "./byte-budget.ts";

export const TOOL_RESULT_MAX_BYTES = 128 * 1024;
/** Leaves room for the record of what was cut. */
const TOOL_RESULT_VALUE_BUDGET = TOOL_RESULT_MAX_BYTES - 4 * 1024;
const TRUNCATION_MARKER_KEY = "_velkrinStudioMcpTruncation";
/** The size of "null": with less room no value is tried. */
const smallestRoom = 4;

type JsonValue = null | boolean | number | string | JsonValue[] | { [key: string]: JsonValue };

export interface BudgetedResult {
  value: JsonValue;
  /** A text as it is, any other value as JSON. */
  serialized: string;
  /**
   * True as soon as there is any reason, so also when only a cycle or binary data was replaced and
   * nothing was too long.
   */
  truncated: boolean;
}

interface State {
  omittedItems: number;
  reasons: Set<"byte-budget" | "binary-content" | "circular-reference" | "unreadable-property">;
  /**
   * The objects on the path from the root to the current value, not all that were seen.
   */
  ancestors: Set<object>;
}

interface Measured {
  value: JsonValue;
  /**
   * The size as JSON, with quotes, brackets and escapes, also for a text that is returned without
   * quotes at the top.
   */
  jsonBytes: number;
}

/** Turns any result of a tool into JSON data of at most 128 KiB that says what was cut and why. */
export function sanitizeMcpResult(result: unknown): BudgetedResult {
  const state: State = { omittedItems: 0, reasons: new Set(), ancestors: new Set() };
  const fitting = sanitizeMcpValue(result, state, TOOL_RESULT_VALUE_BUDGET).value;
  const truncated = state.reasons.size > 0;
  const value = truncated ? withTruncationRecord(fitting, state) : fitting;
  const serialized = typeof value === "string" ? value : JSON.stringify(value);
  // Measures the real text with its record, since the walk counted only the value.
  if (Buffer.byteLength(serialized) > TOOL_RESULT_MAX_BYTES) return previewOf(serialized);
  return { value, serialized, truncated };
}

function withTruncationRecord(value: JsonValue, state: State): JsonValue {
  // The set keeps the order of discovery; sorting makes the record independent of where in the
  // result each problem was.
  const reasons = [...state.reasons].toSorted();
  if (typeof value === "string") {
    return `${value}\n[Morvint Studio truncated MCP result: ${reasons.join(", ")}]`;
  }
  const limits = { maxBytes: TOOL_RESULT_MAX_BYTES };
  const marker = {
    [TRUNCATION_MARKER_KEY]: { truncated: true, reasons, omittedItems: state.omittedItems, limits },
  };
  // A list stays a list, with the record as its last item.
  if (Array.isArray(value)) return [...value, marker];
  // The record is spread last and so wins over a key of the same name in the result.
  return typeof value === "object" && value ? { ...value, ...marker } : { value, ...marker };
}

/** Always fits: no byte grows to more than six in JSON. */
function previewOf(serialized: string): BudgetedResult {
  // (131,072 - 1,024) / 6 gives 21,674 bytes. Even if each grew to six, that would be 130,044,
  // which leaves 1,028 for the keys and the record.
  const value = {
    preview: truncateUtf8ToBytes(serialized, Math.floor((TOOL_RESULT_MAX_BYTES - 1024) / 6)).value,
    [TRUNCATION_MARKER_KEY]: {
      truncated: true,
      reasons: ["byte-budget"],
      limits: { maxBytes: TOOL_RESULT_MAX_BYTES },
    },
  };
  return { value, serialized: JSON.stringify(value), truncated: true };
}

/** Measures while it copies, so that a huge result costs no more than its budget. */
function sanitizeMcpValue(value: unknown, state: State, budget: number): Measured {
  if (typeof value === "boolean" || (typeof value === "number" && Number.isFinite(value))) {
    return { value, jsonBytes: String(value).length };
  }
  // JSON.stringify throws on a bigint, so 10n becomes the text "10n".
  if (typeof value === "bigint") return sanitizeMcpValue(`${value}n`, state, budget);
  if (typeof value === "string") {
    const text = truncateStringToJsonBudget(value, budget);
    if (text.truncated) state.reasons.add("byte-budget");
    return text;
  }
  // What JSON cannot hold, such as undefined, functions, symbols, NaN and the infinities, becomes
  // null.
  if (typeof value !== "object" || value === null) return { value: null, jsonBytes: 4 };

  if (value instanceof ArrayBuffer || ArrayBuffer.isView(value)) {
    state.reasons.add("binary-content");
    const omitted = { kind: value.constructor.name, bytes: value.byteLength };
    // The description goes through the same walk, so its bytes are counted against the budget as
    // well.
    return sanitizeMcpValue({ _velkrinStudioOmittedBinary: omitted }, state, budget);
  }
  if (state.ancestors.has(value)) {
    state.reasons.add("circular-reference");
    return sanitizeMcpValue("[omitted: circular MCP result reference]", state, budget);
  }
  state.ancestors.add(value);
  try {
    return Array.isArray(value)
      ? sanitizeArray(value, state, budget)
      : sanitizeObject(value, state, budget);
  } finally {
    // Without this, an object that appears twice side by side would be taken for a cycle. It runs
    // on errors too, so the path stays right.
    state.ancestors.delete(value);
  }
}

function sanitizeArray(items: unknown[], state: State, budget: number): Measured {
  const fitting: JsonValue[] = [];
  let jsonBytes = 2;
  for (const item of items) {
    // The comma counts from the second item on: [true,null] is 2 + 4, then 1 + 4, together 11
    // bytes.
    const used = jsonBytes + (fitting.length > 0 ? 1 : 0);
    const element = fitInto(budget - used, () => item, state);
    if (!element) {
      // Counts the item that did not fit and all after it: with 40 of 100 kept, 60 are omitted.
      omit(items.length - fitting.length, state);
      break;
    }
    fitting.push(element.value);
    jsonBytes = used + element.jsonBytes;
  }
  return { value: fitting, jsonBytes };
}

function sanitizeObject(object: object, state: State, budget: number): Measured {
  let keys: string[];
  try {
    keys = Object.keys(object);
  } catch {
    // Listing the keys can itself throw, for example on a revoked proxy.
    state.reasons.add("unreadable-property");
    const value = { _velkrinStudioUnreadableResult: true };
    return { value, jsonBytes: JSON.stringify(value).length };
  }

  const fitting: [string, JsonValue][] = [];
  let jsonBytes = 2;
  for (const key of keys) {
    // The comma before the key and the colon after it.
    const used = jsonBytes + (fitting.length > 0 ? 2 : 1);
    const name = truncateStringToJsonBudget(key, budget - used);
    // A key is never shortened. If it does not fit whole, no room is left for the value, and the
    // property is dropped without being read.
    const room = name.truncated ? 0 : budget - used - name.jsonBytes;
    const property = fitInto(room, () => readProperty(object, key, state), state);
    if (!property) {
      omit(1, state);
      break;
    }
    fitting.push([key, property.value]);
    jsonBytes = used + name.jsonBytes + property.jsonBytes;
  }
  // Unlike an assignment, this keeps "__proto__" a plain key.
  return { value: Object.fromEntries(fitting), jsonBytes };
}

/**
 * Takes a function instead of a value, so that a getter does not run when there is no room for its
 * result. The size is checked again afterwards, because a number or a fixed placeholder is not cut
 * to the room: false needs five bytes and is refused where four are left.
 */
function fitInto(room: number, read: () => unknown, state: State): Measured | undefined {
  if (room < smallestRoom) return undefined;
  const measured = sanitizeMcpValue(read(), state, room);
  return measured.jsonBytes <= room ? measured : undefined;
}

function omit(count: number, state: State): void {
  state.omittedItems += count;
  state.reasons.add("byte-budget");
}

function readProperty(object: object, key: string, state: State): unknown {
  try {
    return Reflect.get(object, key);
  } catch {
    state.reasons.add("unreadable-property");
    return "[omitted: unreadable MCP result property]";
  }
}
