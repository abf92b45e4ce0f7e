import { proposalContracts } from "#bridge/contracts/proposal.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { judgeSql } from "#host/cloud/sql/judge-sql.ts";

export function registerDescribeSql(): void {
  registerContractHandler(proposalContracts.describeSql, async (_event, { sql }) => {
    const { changesSchema, deletesData } = await judgeSql(sql);
    return { changesSchema, deletesData };
  });
}
