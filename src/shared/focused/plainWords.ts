/** The engine's words, as the Focused view says them. */
import { capitalized } from '../basics/words'

/** In this order, so that a phrase is rewritten before its parts. */
const PLAIN = Object.entries({
  'merge conflicts?': 'clash with other work',
  'conflicts?': 'clash',
  conflicted: 'clashed',
  conflicting: 'clashing',
  merging: 'combining',
  merged: 'combined',
  'merges?': 'combine',
  'worktrees?': 'working copy',
  branches: 'copies',
  branch: 'copy',
  turns: 'steps',
  'tokens?': 'usage',
  phases: 'stages',
  phase: 'stage',
  sprints: 'goals',
  sprint: 'goal',
  'version control': 'saved history',
  'git repo(?:sitory)?': 'project',
  'repo(?:sitory)?': 'project',
  'repos|repositories': 'projects',
  git: 'history',
}).map(([words, plain]) => [new RegExp(String.raw`\b(?:${words})\b`, 'gi'), plain] as const)

/** Never for a job's title or an agent's question: a business may well have branches, and sell tokens. */
export const plainWords = (text: string): string =>
  PLAIN.reduce(
    (said, [words, plain]) =>
      said.replaceAll(words, found => (/^[A-Z]/.test(found) ? capitalized(plain) : plain)),
    text,
  )

/** Cents only while they matter: "$3.50", "$1,234". */
export const dollars = (usd: number): string => {
  if (usd < 0.005) return '$0'
  return `$${usd < 10 ? usd.toFixed(2) : Math.round(usd).toLocaleString('en-US')}`
}

export type Named = readonly { readonly id: string; readonly name: string }[]

export const nameIn = (agents: Named | undefined, id: string | undefined): string | undefined =>
  agents?.find(agent => agent.id === id)?.name

type Manages = { readonly name: string; readonly orchestrator: boolean }

export const managerIn = <Agent extends Manages>(agents: readonly Agent[]): Agent | undefined =>
  agents.find(({ orchestrator }) => orchestrator)

export const managerName = (agents: readonly Manages[]): string => managerIn(agents)?.name ?? 'Your manager'
