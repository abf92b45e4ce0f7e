/** The user's settings: the record, the values in it, its defaults and what follows from it. */
export * from "./settings/accounts.ts";
export * from "./settings/choices.ts";
export * from "./settings/defaults.ts";
export * from "./settings/derived.ts";
export * from "./settings/secret-value.ts";
export * from "./settings/selects.ts";
export * from "./settings/switches.ts";
export * from "./settings/user-settings.ts";
