/** What a project's settings mean for the person's work, in one sentence for each topic. */
import { DIFFICULTIES, DIFFICULTY_RUNG, rungLabel, rungOf } from '../accounts/ladder'
import type { AgentInfo } from '../agents/agents'
import { isReviewer } from '../agents/reviewer'
import { capDollars } from '../basics/dollars'
import { capitalized, plural } from '../basics/words'
import { isSeenOnGitHub } from '../landing/rules'
import type { ProjectSettings, ResolvedProjectSettings } from './projectSettings'
import type { ProjectSetting, View } from './view'

/**
 * landingResolved may be missing, so settings that don't carry it can be described too. The
 * landing is then worded from the setting itself.
 */
type Settings = ProjectSettings & Partial<Pick<ResolvedProjectSettings, 'landingResolved'>>

type Member = Pick<AgentInfo, 'id' | 'name' | 'role' | 'orchestrator'>

/** What pays for the work. */
export type Billing = { readonly kind: 'plan'; readonly name: string } | { readonly kind: 'apiKey' }

/**
 * Facts that the settings don't hold but the sentences depend on. Without a base or billing, the
 * sentence about it is left out.
 */
export type Surroundings = {
  readonly git: boolean
  /** The branch that promoting brings work to, once it is known. */
  readonly base?: string | undefined
  readonly billing?: Billing | undefined
  /** The team's rules keep Autopilot from deciding for the person. */
  readonly askOnly?: boolean | undefined
  /** The switch is on by which no cap stops anything. */
  readonly unlimited?: boolean | undefined
}

/** Ends whatever tells a cap while that switch is on. */
export const UNLIMITED_USAGE =
  'Unlimited usage is on, so none of your own caps stops work. Turn it off in the profile menu.'

/**
 * One topic as it is shown. The id stays the same in both views, while the label and text may
 * differ.
 */
export type SettingsLine = {
  readonly id: 'team' | 'work' | 'checking' | 'auto' | 'limits' | 'models' | 'turns'
  readonly label: string
  readonly text: string
  /** Where it is changed. */
  readonly section: ProjectSetting
}

type SettingsDescription = {
  readonly lines: readonly SettingsLine[]
  /** Of choices that can go wrong together while nobody looks. */
  readonly warnings: readonly string[]
  /**
   * The short parts of the topics, joined by dots, in the order of the lines.
   */
  readonly summary: string
}

/** The Advanced view's lines also name the settings and their values. */
export const describeSettings = (
  settings: Settings,
  team: readonly Member[],
  view: View,
  { git, base, billing, askOnly = false, unlimited = false }: Surroundings,
): SettingsDescription => {
  const advanced = view === 'developer'
  const { reviewMode, budget, defaults, maxTurns, autopilotNeeds } = settings
  // The line about Autopilot and the warnings both use this one value, so they can't contradict
  // each other.
  const decidesForYou = autopilotNeeds === 'decide' && !askOnly
  const limits = limitsWords(budget, payerOf(billing), advanced)
  // The caps are still named, followed by the notice that they don't stop anything. In the summary
  // the notice replaces them, where a bare "$5/card" would read as a promise.
  const uncapped = { text: `${limits.text} ${UNLIMITED_USAGE}`, summary: advanced ? 'No caps' : 'No limit' }
  // The order here is that of the lines and of the summary. For work, auto and models the view
  // picks one of two functions, so each pair has to accept the same arguments. The models topic
  // gives no summary, and its section follows the choice in force: the fixed model, or what
  // happens to struggling cards.
  const topics: readonly (SettingsLine & Partial<Words>)[] = [
    { id: 'team', label: 'Team', section: 'roster', ...teamWords(team, advanced) },
    {
      id: 'work',
      label: 'Where work goes',
      section: 'parallel',
      ...(advanced ? workSetting : workWords)(settings, git, base),
    },
    { id: 'checking', label: 'Checking', section: 'goals', ...checkingWords(settings, team, advanced) },
    {
      id: 'auto',
      label: 'Running on its own',
      section: 'tasks',
      ...(advanced ? autoSetting : autoWords)(settings, decidesForYou),
    },
    {
      id: 'limits',
      label: 'Limits',
      section: 'budget',
      ...(unlimited ? uncapped : limits),
    },
    {
      id: 'models',
      label: advanced ? 'Models' : 'How smart',
      section: defaults.model ? 'defaults' : 'struggling',
      text: (advanced ? modelsSetting : modelsWords)(settings),
    },
  ]
  // Leaves out the summary that was spread into the topics, so that a line holds no more than its
  // type says.
  const lines = topics.map(({ id, label, text, section }) => ({ id, label, text, section }))
  const turns = `Check progress every ${maxTurns} turns (up to 4 checks, then it stops for you).`
  // Both are written as if Autopilot decides; the result below drops them when it doesn't. The
  // second looks at the cap through money, so a daily cap of 0 or null counts as no limit.
  const warnings = [
    reviewMode === 'off' && 'Review is off and Autopilot decides for you: nothing is checked before landing.',
    (unlimited || !money(budget.dailyUsd)) &&
      'Autopilot decides for you with no daily limit: an unattended run can keep spending.',
  ]
  return {
    lines: advanced
      ? [...lines, { id: 'turns', label: 'Check progress', section: 'tasks', text: turns }]
      : lines,
    warnings: decidesForYou ? warnings.flatMap(warning => warning || []) : [],
    summary: topics.flatMap(({ summary }) => summary ?? []).join(' · '),
  }
}

/** A topic's sentence, and its part of the summary. */
type Words = { readonly text: string; readonly summary: string }

/**
 * Drops false and empty texts before joining, so callers can write a condition in place of a
 * sentence without leaving a double space.
 */
const sentences = (...texts: readonly (string | false)[]): string => texts.filter(Boolean).join(' ')

/** Empty for a cap that isn't set, and one of 0 isn't. */
const money = (usd: number | null | undefined): string =>
  typeof usd === 'number' && usd > 0 ? capDollars(usd) : ''

/**
 * Everybody but the orchestrator counts as a specialist. The names appear in the Advanced view
 * alone.
 */
const teamWords = (team: readonly Member[], advanced: boolean): Words => {
  const names = team.filter(({ orchestrator }) => !orchestrator).map(({ name }) => name)
  if (!names.length) return { text: 'Just the lead for now.', summary: 'Just the lead' }
  return {
    text: `Lead + ${plural(names.length, 'specialist')}${advanced ? `: ${names.join(', ')}` : ''}.`,
    summary: `Lead + ${names.length}`,
  }
}

const LANDING_WORDS = {
  pr: 'as a pull request',
  local: 'merged here',
  auto: 'as a pull request where GitHub can be reached, otherwise merged here',
}

const workSetting = (
  { isolation, workBranch, landing, landingResolved, reviewMode, reviewDefault }: Settings,
  git: boolean,
  base: string | undefined,
): Words => {
  // Comes first because isolation and landing mean nothing without git, whatever the settings say.
  if (!git)
    return {
      text: 'Plain folder, no git: edits go straight into it, with Undo per card.',
      summary: 'Plain folder',
    }
  const branch = workBranch ?? 'the checked-out branch'
  if (isolation === 'shared') {
    return {
      text: `Everyone edits the same folder (isolation: shared), on ${branch}.`,
      summary: 'Shared folder',
    }
  }
  // A default reviewer counts as review even while the mode is off.
  const isReviewed = reviewMode !== 'off' || reviewDefault !== undefined
  // On "auto", unreviewed work reads "merged here", and reviewed work gets the sentence with both
  // outcomes. For another landing, landingResolved is preferred where it is known, and the setting
  // stands in for it otherwise.
  const lands =
    LANDING_WORDS[landing !== 'auto' ? (landingResolved ?? landing) : isReviewed ? landing : 'local']
  // isPromoted also narrows base to a string for capitalized. With work on "dev" and base "main"
  // the second sentence appears; with both "main" it would be untrue, so it is left out.
  return {
    text: sentences(
      `Each card on its own branch, landing on ${branch} (${lands}).`,
      isPromoted(workBranch, base) && `${capitalized(base)} only changes when you Promote.`,
    ),
    summary: `Branch per card → ${workBranch ?? 'checked-out branch'}`,
  }
}

/** Whether finished work waits beside the base. Cards can land straight on it, too. */
const isPromoted = (workBranch: string | undefined, base: string | undefined): base is string =>
  Boolean(workBranch && base) && workBranch !== base

/**
 * Tells the same cases as workSetting without branch names or landing. A missing work branch or
 * base reads as work that joins the project directly.
 */
const workWords = ({ isolation, workBranch }: Settings, git: boolean, base: string | undefined): Words => {
  if (!git)
    return {
      text: 'Edits go straight into your folder, with Undo per card.',
      summary: 'Your folder, Undo per card',
    }
  if (isolation === 'shared') return { text: 'Everyone edits the same folder.', summary: 'Same folder' }
  return {
    text: isPromoted(workBranch, base)
      ? 'Each card works on its own copy, and finished work collects in Work in progress. Nothing is released until you say so.'
      : "Each card works on its own copy and joins the project when it's done.",
    summary: 'Own copy per card',
  }
}

/**
 * The texts carry no full stop, because the Advanced view puts the mode in brackets before it.
 */
const checkingWords = (settings: Settings, team: readonly Member[], advanced: boolean): Words => {
  const { reviewMode, reviewDefault } = settings
  const who = reviewerName(reviewDefault, team)
  const { text, summary } = {
    off: {
      text: isSeenOnGitHub(settings)
        ? 'No review here: finished cards wait for their approval on GitHub'
        : 'No review: finished cards land right away',
      summary: 'No review',
    },
    agent: { text: `${who} reviews every card before it lands`, summary: `${who} reviews` },
    'agent+human': {
      text: `${who} reviews every card, then it waits for your OK before it lands`,
      summary: `${who} + you review`,
    },
  }[reviewMode]
  return { text: advanced ? `${text} (reviewMode: ${reviewMode}).` : `${text}.`, summary }
}

/** Who reviews the cards that name no reviewer of their own. */
const reviewerName = (chosen: string | undefined, team: readonly Member[]): string => {
  // A person's name comes straight from the setting and isn't looked up in the team.
  if (chosen?.startsWith('person:')) return chosen.slice('person:'.length)
  // The chosen agent wins, even if it is the orchestrator. With no choice, or an id that isn't on
  // the team, the first other member whose id or role marks a reviewer is named.
  const agent =
    team.find(({ id }) => chosen === `agent:${id}`) ??
    team.find(agent => !agent.orchestrator && isReviewer(agent))
  return agent?.name ?? 'The Reviewer'
}

/**
 * The simple texts are whole sentences, the others fragments that follow "Autopilot checkpoints:".
 * Both views read a missing setting as "phase", and need to keep doing so to agree.
 */
const CHECKPOINT_WORDS = {
  phase: { simple: 'Autopilot pauses after each phase.', developer: 'after each phase' },
  card: { simple: 'Autopilot pauses after each card.', developer: 'after each card' },
  none: { simple: 'Autopilot runs straight through.', developer: 'none' },
}

const autoSetting = ({ autoApproveTasks, autopilotCheckpoints }: Settings, decidesForYou: boolean): Words => {
  // Serves as the first sentence too, so the line and the summary can't differ.
  const summary = `Auto-start ${autoApproveTasks ? 'on' : 'off'}`
  const text = sentences(
    `${summary}.`,
    `Autopilot checkpoints: ${CHECKPOINT_WORDS[autopilotCheckpoints ?? 'phase'].developer}.`,
    `When Autopilot needs you: ${decidesForYou ? 'Decide for me' : 'Ask me'}.`,
  )
  return { text, summary }
}

const autoWords = ({ autoApproveTasks, autopilotCheckpoints }: Settings, decidesForYou: boolean): Words => ({
  text: sentences(
    autoApproveTasks ? 'Proposed cards start automatically.' : 'Proposed cards wait for your OK.',
    CHECKPOINT_WORDS[autopilotCheckpoints ?? 'phase'].simple,
    decidesForYou && 'Autopilot decides for you.',
  ),
  summary: autoApproveTasks ? 'Starts on its own' : 'Asks before starting',
})

/**
 * Empty when the payer isn't known, which makes limitsWords leave out the "Uses" sentence.
 */
const payerOf = (billing: Billing | undefined): string => {
  if (!billing) return ''
  return billing.kind === 'plan' ? `your ${billing.name} plan` : 'your API key'
}

const limitsWords = (
  { perTaskUsd, dailyUsd }: Settings['budget'],
  payer: string,
  advanced: boolean,
): Words => {
  // From here on an empty text means that there is no cap.
  const [per, daily] = [money(perTaskUsd), money(dailyUsd)]
  // Caps of 5 and 20 give "Up to $5 per card and $20 a day.", and a missing one is said to be
  // missing. Without either, this is empty and the text below falls back to "No spending limit."
  const caps = per
    ? `Up to ${per} per card${daily ? ` and ${daily} a day` : ', with no daily limit'}.`
    : daily && `Up to ${daily} a day, with no limit per card.`
  // The summary has room for one cap, and the one per card goes first: 5 and 20 give "$5/card".
  return {
    text: sentences(caps || 'No spending limit.', payer && `Uses ${payer}.`),
    summary: advanced
      ? (per && `${per}/card`) || (daily && `${daily}/day`) || 'No caps'
      : (per && `${per} per card`) || (daily && `${daily} a day`) || 'No limit',
  }
}

/**
 * A fixed model replaces the list by difficulty, but escalation is described in either case.
 */
const modelsSetting = ({ defaults: { model, effort }, escalation }: Settings): string =>
  sentences(
    model
      ? `Fixed model: ${model}${effort ? `, effort ${effort}` : ''}.`
      : `By difficulty: ${DIFFICULTIES.map(level => `${level} ${rungLabel(DIFFICULTY_RUNG[level])}`).join(', ')}.`,
    escalation.enabled
      ? `A struggling card climbs up to 2 steps, no higher than ${rungLabel(escalation.top)}.`
      : 'No escalation.',
  )

/** By a model's place on the ladder. */
const SMARTNESS = ['the fastest, cheapest', 'the balanced', 'the balanced', 'the smartest']

const modelsWords = ({ defaults: { model }, escalation: { enabled } }: Settings): string => {
  if (!model) {
    return enabled
      ? 'Starts on a cheaper setting and moves up only when a card struggles.'
      : 'Each card starts on a setting that fits how hard it is, and stays there.'
  }
  // A model whose rung has no entry in the list is called "a custom" one, so an unfamiliar name
  // still gives a full sentence.
  const setting = SMARTNESS[rungOf(model)] ?? 'a custom'
  return `Every card uses ${setting} setting${enabled ? ', and moves up only when it struggles' : ''}.`
}
