export * from "./apps.ts";
export * from "./automation.ts";
export * from "./library.ts";
