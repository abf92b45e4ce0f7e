/** Reads a field of a thrown value, which can be anything. */
export function fieldOf(value: unknown, name: string): unknown {
  return typeof value === "object" && value !== null ? Reflect.get(value, name) : undefined;
}

/** The HTTP status, wherever on the error its library puts it. */
export function httpStatusOf(error: unknown): number | undefined {
  return [
    fieldOf(error, "statusCode"),
    fieldOf(error, "status"),
    fieldOf(fieldOf(error, "response"), "status"),
  ].find((status): status is number => typeof status === "number" && status > 0);
}
