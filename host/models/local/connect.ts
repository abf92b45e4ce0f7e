import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";

/** Most users run neither server, so that is an expected failure, which is not reported. */
export async function connect(
  server: string,
  address: string,
  path: string,
  body?: object,
): Promise<Response> {
  try {
    return await fetch(
      address + path,
      body && {
        method: "POST",
        headers: { "content-type": "application/json" },
        body: JSON.stringify(body),
      },
    );
  } catch (cause) {
    throw new VelkrinStudioError(
      `Could not connect to ${server}. Make sure it's running at ${address}`,
      ErrorKind.Precondition,
      { cause },
    );
  }
}
