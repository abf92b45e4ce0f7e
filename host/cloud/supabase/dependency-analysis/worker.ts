// A process that answers one request. When the analysis throws, it exits without a reply.
import { analyzeSharedModuleImpact, type DependencyAnalysisRequest } from "./import-graph.ts";

process.once("message", (request: DependencyAnalysisRequest) => {
  void analyzeSharedModuleImpact(request).then((scope) => process.send?.(scope));
});
