/*
 * Checks the requests on app collections: where apps end up as they are assigned, moved and
 * released, and that a refused request leaves no trace. Both tests send requests from one shared
 * window and compare the whole grouping through contents().
 */
import { expect, test } from "vitest";
import { appCollectionContracts } from "#bridge/contracts/app-collection.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { temporaryProjects } from "../test-support/test-projects.ts";
import { registerAppCollectionHandlers } from "./app-collections.ts";

const projects = temporaryProjects();
registerAppCollectionHandlers();
const window = new TestWindow();
const { list, create, update, delete: remove, assignApps } = appCollectionContracts;

/** Each collection with its apps. */
async function contents() {
  const collections = await window.request(list, undefined);
  // Collection names are unique, so no entry overwrites another.
  return Object.fromEntries(collections.map(({ name, appIds }) => [name, appIds]));
}

test("an app is in one collection at most, and outlives it", async () => {
  const [a, b, c] = ["a", "b", "c"].map((name) => projects.add(name).id) as [
    number,
    number,
    number,
  ];
  // The spaces around the name are there to be trimmed.
  const work = await window.request(create, { name: " Work ", appIds: [a, b] });
  expect(work).toMatchObject({ name: "Work", appIds: [a, b] });
  // Takes b out of Work, as the next check shows.
  const home = await window.request(create, { name: "Home", appIds: [b] });
  expect(await contents()).toEqual({ Home: [b], Work: [a] });

  await window.request(update, { id: work.id, name: "Job" });
  // Assigning adds to a collection: a stays in it, b comes over from Home, and c had no collection
  // before.
  await window.request(assignApps, { collectionId: work.id, appIds: [b, c] });
  expect(await contents()).toEqual({ Home: [], Job: [a, b, c] });
  // A null collection releases the apps, which leaves just c in Job.
  await window.request(assignApps, { collectionId: null, appIds: [a, b] });
  // A list in an update replaces the members, so c goes and a comes back.
  await window.request(update, { id: work.id, name: "Job", appIds: [a] });
  expect(await contents()).toEqual({ Home: [], Job: [a] });

  await window.request(remove, work.id);
  // Both apps can still be assigned after requests that released c and deleted the collection of
  // a.
  await window.request(assignApps, { collectionId: home.id, appIds: [a, c] });
  expect(await contents()).toEqual({ Home: [a, c] });
});

test("a change that is refused changes nothing", async () => {
  const appId = projects.add("a").id;
  const { id } = await window.request(create, { name: "Work", appIds: [appId] });
  const other = await window.request(create, { name: "Home" });
  // Several of these carry the app of Work along. If such a request failed only halfway, the app
  // would have left Work, and the check at the end would show it.
  const requests: [Promise<unknown>, string][] = [
    [window.request(create, { name: " " }), "Collection name is required"],
    [
      window.request(create, { name: "Work ", appIds: [appId] }),
      "A collection with that name already exists",
    ],
    [
      window.request(update, { id: other.id, name: "Work", appIds: [appId] }),
      "A collection with that name already exists",
    ],
    [window.request(update, { id: 99, name: "New", appIds: [appId] }), "Collection not found"],
    [window.request(assignApps, { collectionId: 99, appIds: [appId] }), "Collection not found"],
    [window.request(remove, 99), "Collection not found"],
  ];
  for (const [request, message] of requests) await expect(request).rejects.toThrow(message);
  expect(await contents()).toEqual({ Home: [], Work: [appId] });
  // The two collections must be different rows, or the clash of names above would prove nothing.
  expect(id).not.toBe(other.id);
});
