/*
 * Guards the built-in model names against going stale. Names are compared with the type
 * declarations of the installed client libraries and with `currentModel`, which replaces names
 * that are gone.
 */
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { currentModel } from "#bridge/shared/models/retired-models.ts";
import { BUILT_IN_ALIASES } from "./aliases.ts";
import { MODEL_OPTIONS } from "./built-in-models.ts";

/**
 * The client libraries list the models that they know, and so those that are still there. The names
 * of Azure are those of the user's own deployments.
 */
const libraries = {
  openai: "openai",
  anthropic: "anthropic",
  google: "google",
  vertex: "google-vertex",
  xai: "xai",
  bedrock: "amazon-bedrock",
};

test.each(Object.entries(libraries))(
  "every model of %s is one that its library knows",
  (id, name) => {
    const types = readFileSync(`node_modules/@ai-sdk/${name}/dist/index.d.ts`, "utf8");
    const aliases = BUILT_IN_ALIASES.map(({ resolvedModel }) => resolvedModel);
    // Includes the targets of the aliases, since an alias may name a model that the provider's own
    // list does not offer.
    const offered = [
      ...(MODEL_OPTIONS[id] ?? []).map(({ apiName }) => apiName),
      ...aliases.flatMap(({ providerId, apiName }) => (providerId === id ? apiName : [])),
    ];
    // The quotes make the whole name match, so "gpt-5" is not found within "gpt-5.5". Comparing
    // with an empty list makes a failure print the offending names.
    expect(offered.filter((model) => !new RegExp(`['"]${model}['"]`).test(types))).toEqual([]);
    expect(
      offered.filter((model) => currentModel({ provider: id, name: model }).name !== model),
    ).toEqual([]);
  },
);

test("a stored model that is gone is replaced by one that is offered", () => {
  const stored = { provider: "openai", name: "gpt-5-mini", effortLevel: "low" };
  const { name } = currentModel(stored);
  expect(MODEL_OPTIONS.openai?.map(({ apiName }) => apiName)).toContain(name);
  // A model that the user added is left alone, even under a retired name; `toBe` demands the same
  // object back.
  const own = { ...stored, customModelId: 1 };
  expect(currentModel(own)).toBe(own);
});
