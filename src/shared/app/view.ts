/** The two views and everything that differs between them: features, settings, panes and words. */

export const APP_VIEWS = ['simple', 'developer'] as const

/** Shown to people as "Focused" and "Advanced". */
export type View = (typeof APP_VIEWS)[number]

export const DEFAULT_VIEW: View = 'simple'

export const VIEW_LABEL: Readonly<Record<View, string>> = {
  simple: 'Focused',
  developer: 'Advanced',
}

export const VIEW_TAGLINE: Readonly<Record<View, string>> = {
  simple: 'Keep it simple.',
  developer: 'I can center a div by hand.',
}

export const VIEW_HINT: Readonly<Record<View, string>> = {
  simple: 'Your lead, the board and what it costs. Only actions you can undo.',
  developer: 'Adds terminals, the editor, diffs, branches, PRs, models, permissions and logs.',
}

/** What the engine answers to a change that the Focused view may not make. */
export const ADVANCED_ONLY_NOTICE = 'Switch to Advanced view to change this.'

export const isView = (value: unknown): value is View => value === 'simple' || value === 'developer'

/** The view that the app settings name; the default while they are unknown or name none. */
export const viewOf = (settings?: { readonly view?: { readonly mode?: unknown } }): View => {
  const mode = settings?.view?.mode
  return isView(mode) ? mode : DEFAULT_VIEW
}

/** The features that only the Advanced view shows. */
const DEVELOPER_ONLY = [
  'terminal',
  'editor',
  'changes',
  'branches',
  'worktrees',
  'pullRequests',
  'integrations',
  'agentFiles',
  'models',
  'permissionModes',
  'usageDetails',
  'logs',
  'fullSettings',
  'sprintMechanics',
] as const

/** The actions that only the Advanced view offers. */
const UNSAFE_ACTIONS = ['bypassPermissions', 'forceMerge', 'editInstructions', 'changeModels'] as const

const ADVANCED_FEATURES: ReadonlySet<string> = new Set([...DEVELOPER_ONLY, ...UNSAFE_ACTIONS])

/** Whether a view shows a feature. A feature that no list names shows in both. */
export const shows = (view: View, feature: string): boolean =>
  view === 'developer' || !ADVANCED_FEATURES.has(feature)

/** The sections of the app settings that the Focused view shows. */
export const SIMPLE_SETTINGS: readonly string[] = ['me', 'notifications', 'connection', 'about']

export const showsSetting = (view: View, section: string): boolean =>
  view === 'developer' || SIMPLE_SETTINGS.includes(section)

/** The sections of a project's settings, in the order of the dialog. */
export const PROJECT_SETTINGS_GROUPS = [
  { id: 'team', label: 'Team and sharing', sections: ['roster', 'agents', 'team', 'documents'] },
  { id: 'work', label: 'How work runs', sections: ['tasks', 'goals', 'parallel', 'checks', 'struggling'] },
  {
    id: 'limits',
    label: 'Instructions and limits',
    sections: ['instructions', 'defaults', 'budget', 'web', 'permissionRules'],
  },
  { id: 'developer', label: 'Developer tools', sections: ['devServer', 'agentSetup', 'runner'] },
] as const

export type ProjectSetting = (typeof PROJECT_SETTINGS_GROUPS)[number]['sections'][number]

/** The sections of a project's settings that the Focused view shows: none so far. */
const SIMPLE_PROJECT_SETTINGS: readonly string[] = []

export const showsProjectSetting = (view: View, section: string): boolean =>
  view === 'developer' || SIMPLE_PROJECT_SETTINGS.includes(section)

/** The panes beside a chat that show only where their feature does. */
const PANE_FEATURE: ReadonlyMap<string, string> = new Map([
  ['changes', 'changes'],
  ['editor', 'editor'],
  ['terminal', 'terminal'],
])

/** Whether a view shows a pane beside a chat. The Focused view has no panes. */
export const showsPane = (view: View, pane: string): boolean => {
  if (view === 'simple') return false
  const feature = PANE_FEATURE.get(pane)
  return feature === undefined || shows(view, feature)
}

/** The words that change with the view. */
const TERMS = {
  sprint: { simple: 'Goal', developer: 'Sprint' },
  sprints: { simple: 'Goals', developer: 'Sprints' },
  aSprint: { simple: 'a goal', developer: 'a sprint' },
  retro: { simple: 'Wrap up & learn', developer: 'Retro' },
  backlog: { simple: 'Backlog', developer: 'Backlog' },
  payPerUse: { simple: 'Pay as you go', developer: 'Pay per token' },
  perUseCharges: { simple: 'pay-as-you-go charges', developer: 'per-token charges' },
  runtimes: { simple: 'AI services', developer: 'runtimes' },
  yourSecrets: { simple: 'your password', developer: 'your password or token' },
  todo: { simple: 'Planned', developer: 'To do' },
  doing: { simple: 'Working', developer: 'Doing' },
  review: { simple: 'Working', developer: 'Review' },
  startSprint: { simple: 'Start', developer: 'Start sprint' },
  closeSprint: { simple: 'Wrap up', developer: 'Close sprint' },
  mergeCards: { simple: 'Combine', developer: 'Merge' },
  approve: { simple: 'Approve', developer: 'Merge' },
  agent: { simple: 'teammate', developer: 'agent' },
  theLead: { simple: 'Your manager', developer: 'The lead' },
  card: { simple: 'job', developer: 'card' },
  allProjects: { simple: 'All businesses', developer: 'All projects' },
} as const satisfies Record<string, Record<View, string>>

export type Term = keyof typeof TERMS

export const term = (view: View, name: Term): string => TERMS[name][view]

/** Whether every word of a search begins some word of a setting's text. A search without words finds all. */
export const settingMatches = (text: string, query: string): boolean => {
  const words = wordsOf(text)
  return wordsOf(query).every(sought => words.some(word => word.startsWith(sought)))
}

const wordsOf = (text: string): string[] =>
  text
    .toLowerCase()
    .replace(/[‘’]/g, "'")
    .split(/[^\p{L}\p{N}']+/u)
    .filter(Boolean)
