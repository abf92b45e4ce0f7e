import { BaseSequencer, type TestSpecification } from "vitest/node";

/**
 * The host's tests, then those that start a browser, then the short ones, which leave no worker without a
 * file at the end. So the journeys begin once the screens' tests, which run beside, leave them the processor.
 * Within each, Vitest starts with the files that took longest, or on a fresh machine with the largest.
 */
export class TestOrder extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    // oxlint-disable-next-line unicorn/no-array-sort -- The base class is no array.
    return (await super.sort(files)).toSorted((a, b) => turnOf(a) - turnOf(b));
  }
}

const turns = ["host", "application", "plain"];
const turnOf = ({ project }: TestSpecification) => turns.indexOf(project.name);
