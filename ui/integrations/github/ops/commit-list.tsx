/*
 * Lists commits with the author before the message, in a box that scrolls when the list is long.
 */
import type { githubContracts } from "#bridge/contracts/github.ts";
import type { ContractOutput } from "#bridge/shared/contract.ts";

interface CommitListProps {
  /**
   * Taken from the contract, so a change of its output shows up here as a type error.
   */
  commits: ContractOutput<typeof githubContracts.listCommitsOnlyOn>;
}

/** What is about to go from somewhere. */
export function CommitList({ commits }: CommitListProps) {
  return (
    <ul className="mt-2 max-h-xs list-disc overflow-y-auto pl-4">
      {commits.map(({ oid, author, message }) => (
        <li key={oid} className="wrap-anywhere">
          {author}: {message}
        </li>
      ))}
    </ul>
  );
}
