import { afterAll, beforeAll } from "vitest";
import { type LocalService, ServiceServer } from "./server.ts";

/**
 * Serves the services for all tests of one file and points this process at them. Call it before
 * `startTestHost`; a `Studio` is given the server's `env`.
 */
export function serveForTests(...services: LocalService[]): ServiceServer {
  const server = new ServiceServer(...services);
  beforeAll(async () => {
    await server.start();
    Object.assign(process.env, server.env);
  });
  afterAll(() => server.stop());
  return server;
}
