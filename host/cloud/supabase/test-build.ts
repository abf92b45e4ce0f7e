/*
 * Makes up answers to Management API requests from the method and path alone, so nothing is sent.
 * A function deployment is answered from the slug in its query. Other requests go through an
 * ordered table of patterns, and one that matches none gets an empty object.
 */
import type { SupabaseRequest } from "./client.ts";

const branch = (id: string, name: string, ref: string) => ({
  id,
  name,
  is_default: ref === "fake-project-id",
  project_ref: ref,
  parent_project_ref: "fake-project-id",
});

/** By "METHOD path"; the first that matches counts. */
const answers: [RegExp, unknown][] = [
  [/\/members$/, [{ email: "owner@example.test", role_name: "Owner" }]],
  [/\/organizations\//, { name: "Fake Organization" }],
  [/\/projects$/, [{ id: "fake-project-id", name: "Fake Supabase Project", region: "us-east-1" }]],
  [
    /\/branches$/,
    [
      branch("default-branch-id", "Default Branch", "fake-project-id"),
      branch("test-branch-id", "Test Branch", "test-branch-project-id"),
    ],
  ],
  [/^GET .*\/functions$/, []],
  [/\/api-keys/, [{ name: "anon", api_key: "demo-anon-pk-zvqwxty" }]],
];

/** What the Management API is taken to have answered. */
export function testBuildAnswer({ method = "GET", path }: SupabaseRequest): unknown {
  const slug = /\/deploy\?slug=([^&]+)/.exec(path)?.[1];
  if (slug) return { id: `fake-${slug}`, slug, name: slug, status: "ACTIVE", version: 1 };
  // Without a method, a path ending in `/functions` gives an empty list; a POST to it gives `{}`.
  return answers.find(([pattern]) => pattern.test(`${method} ${path}`))?.[1] ?? {};
}
