import { BaseSequencer, type TestSpecification } from "vitest/node";

/**
 * The host's tests, then the journeys, then the other tests that start a browser. So the journeys begin
 * once the screens' tests, which run beside, leave them the processor, and short files come last.
 * Within each, Vitest starts with the files that took longest, or on a fresh machine with the largest.
 */
export class TestOrder extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    // oxlint-disable-next-line unicorn/no-array-sort -- The base class is no array.
    return (await super.sort(files)).toSorted((a, b) => turnOf(a) - turnOf(b));
  }
}

function turnOf({ project, moduleId }: TestSpecification): number {
  if (project.name === "host") return 0;
  return moduleId.includes("/e2e/") ? 1 : 2;
}
