/*
 * Answers a question about an app's code from its symbol graph. seedMatches scores the symbols
 * against the question and keeps the best few, spreadScores passes a shrinking share of their
 * scores along the graph, and assembleFiles turns the resulting map into files and excerpts. The
 * graph itself is only read; scores live in a map made for each search.
 */
import { clamp } from "#bridge/shared/clamp.ts";
import type { CodeExplorerInput, ExplorationReport } from "../protocol.ts";
import type { BuiltCodeIndex } from "./index-cache.ts";
import { queryTerms } from "./query-terms.ts";
import { assembleFiles } from "./report.ts";
import { parseQuery, scoreSymbol } from "./scoring.ts";
import type { GraphNode, SymbolGraph } from "./symbol-graph.ts";

const maxSeeds = 8;
const exactNameBonus = 50;
const scoreKeptPerHop = 0.65;
const maxQueueLength = 50_000;

interface Match {
  node: GraphNode;
  score: number;
}

/** Ranks symbols by their names, then lets the best ones lift what they are connected to. */
export function searchCodeIndex(
  { graph, indexMs }: BuiltCodeIndex,
  { appPath, query, maxFiles = 5, maxDepth = 2 }: CodeExplorerInput,
): ExplorationReport {
  const started = performance.now();
  const scores = spreadScores(seedMatches(graph, query), clamp(maxDepth, 0, 3));
  // Covers seeding and spreading, but not the reading of source files in assembleFiles.
  const searchMs = Math.round(performance.now() - started);
  const { totalFiles, ...report } = assembleFiles(appPath, scores, {
    maxFiles: clamp(maxFiles, 1, 8),
    terms: queryTerms(query),
  });
  const counts = { totalSymbols: scores.size, totalFiles, indexedFileCount: graph.fileNames.size };
  return { query, ...counts, indexMs, searchMs, ...report };
}

function seedMatches(graph: SymbolGraph, text: string): Match[] {
  const query = parseQuery(text);
  const scoreOf = (node: GraphNode) => {
    const names = [node.name.toLowerCase(), node.qualifiedName.toLowerCase()];
    const exact = query.terms.filter((term) => names.includes(term));
    // Penalties can't cancel an exact name: a score of -80 counts as 0, and one matching term
    // still gives the node 50.
    return Math.max(0, scoreSymbol(node, query)) + exactNameBonus * exact.length;
  };
  return graph.symbols
    .map((node) => ({ node, score: scoreOf(node) }))
    .filter(({ score }) => score > 0)
    .toSorted((a, b) => b.score - a.score)
    .slice(0, maxSeeds);
}

function spreadScores(seeds: Match[], maxDepth: number): Map<GraphNode, number> {
  const best = new Map(seeds.map(({ node, score }) => [node, score]));
  const queue = seeds.map((seed) => ({ ...seed, depth: 0 }));
  // The loop also visits what it appends, so nodes are handled hop by hop. A seed of 100 offers 65
  // to its neighbors and 42.25 to theirs; a node is queued again only when an offer beats its best
  // so far.
  for (const { node, score, depth } of queue) {
    if (depth >= maxDepth) continue;
    const offered = score * scoreKeptPerHop;
    for (const neighbor of node.neighbors) {
      if (queue.length >= maxQueueLength || (best.get(neighbor) ?? 0) >= offered) continue;
      best.set(neighbor, offered);
      queue.push({ node: neighbor, score: offered, depth: depth + 1 });
    }
  }
  return best;
}
