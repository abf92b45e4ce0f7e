import { BaseSequencer, type TestSpecification } from "vitest/node";

/**
 * The host's tests and the journeys, and then the short ones beside them. Within each, Vitest starts with
 * the files that took longest, or on a fresh machine with the largest.
 */
export class TestOrder extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    // oxlint-disable-next-line unicorn/no-array-sort -- The base class is no array.
    return (await super.sort(files)).toSorted((a, b) => turnOf(a) - turnOf(b));
  }
}

const turnOf = ({ project, moduleId }: TestSpecification) =>
  project.name === "host" || moduleId.includes("/e2e/") ? 0 : 1;
