// The process of one group, which index.ts starts with the group's name.
import { groups } from "./groups.ts";
import { stopBenchHost } from "./host.ts";
import { printFigures } from "./measure.ts";

printFigures(await groups[process.argv[2]!]!());
await stopBenchHost();
process.exit(0);
