/** Whether a value's estimated serialised size is within the budget. */
export function fitsStructuredByteBudget(value: unknown, budget: number): boolean {
  return Number.isSafeInteger(budget) && budget >= 1 && structuredByteCost(value, budget) <= budget;
}

/**
 * Estimates the serialised size of a value without serialising it. Infinity for a value that can't
 * be sent; past `limit` the counting stops early.
 */
export function structuredByteCost(value: unknown, limit = Infinity): number {
  const met = new Set<object>();
  const open: unknown[] = [value];
  let cost = 0;
  while (open.length > 0 && cost <= limit) {
    const item = open.pop();
    if (typeof item === "object" && item !== null) {
      if (met.has(item)) continue;
      met.add(item);
      cost += 16 + objectCost(item, open);
    } else {
      cost += scalarCost(item);
    }
  }
  return cost;
}

function scalarCost(value: unknown): number {
  if (value === null || value === undefined) return 1;
  if (typeof value === "boolean") return 4;
  if (typeof value === "number") return 8;
  if (typeof value === "string") return textCost(value);
  return Infinity;
}

/** The cost of the object itself; what it holds is left in `open`. */
function objectCost(value: object, open: unknown[]): number {
  if (value instanceof ArrayBuffer || ArrayBuffer.isView(value)) return value.byteLength;
  if (value instanceof Date) return 8;
  if (value instanceof Map) {
    for (const [key, member] of value) open.push(key, member);
    return 8 * value.size;
  }
  if (value instanceof Set) {
    for (const member of value) open.push(member);
    return 4 * value.size;
  }
  if (!Array.isArray(value) && !isPlainRecord(value)) return Infinity;
  let names = 0;
  for (const [name, member] of Object.entries(value)) {
    names += textCost(name);
    open.push(member);
  }
  return names;
}

function isPlainRecord(value: object): boolean {
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === null || prototype === Object.prototype;
}

function textCost(text: string): number {
  let bytes = 4 + text.length;
  // Attachments are megabytes of ASCII: this search passes them many times faster than the loop.
  if (!/[\u0080-\uffff]/.test(text)) return bytes;
  for (let i = 0; i < text.length; i += 1) {
    const unit = text.charCodeAt(i);
    if (unit < 0x80) continue;
    if (unit < 0x800) {
      bytes += 1;
    } else if (isHighSurrogate(unit) && isLowSurrogate(text.charCodeAt(i + 1))) {
      // Two units make one character of four bytes.
      bytes += 2;
      i += 1;
    } else {
      bytes += 2;
    }
  }
  return bytes;
}

const isHighSurrogate = (unit: number): boolean => unit >= 0xd800 && unit < 0xdc00;
const isLowSurrogate = (unit: number): boolean => unit >= 0xdc00 && unit < 0xe000;
