import { BaseSequencer, type TestSpecification } from "vitest/node";

const isJourney = (file: TestSpecification) => file.moduleId.includes("/e2e/");

/**
 * On a fresh machine Vitest starts large files first. A journey takes long however short its file
 * is, and one that starts last keeps a single core busy at the end.
 */
export class JourneysFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    // oxlint-disable-next-line unicorn/no-array-sort -- The base class is no array.
    const sorted = await super.sort(files);
    const group = (file: TestSpecification) => file.project.config.sequence.groupOrder;
    return sorted.toSorted(
      (a, b) => group(a) - group(b) || Number(isJourney(b)) - Number(isJourney(a)),
    );
  }
}
