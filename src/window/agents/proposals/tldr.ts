/** The two plain lines at the head of every proposal: what is wrong, and what would mend it. */
import type { AutopilotReplan, Proposal } from '../../../shared/agents/proposals'
import { assertNever } from '../../../shared/basics/assertNever'
import { cutText } from '../../../shared/basics/cutText'
import { andList, plural, quoted, singleSpaced } from '../../../shared/basics/words'
import { withoutMarks } from '../../../shared/documents/withoutMarks'
import { money } from '../../board/sprintFormats'

type Tldr = { readonly problem: string; readonly solution: string }

/** `card` is what the view calls one. */
export const proposalTldr = (
  proposal: Proposal,
  cardTitle: (cardId: string) => string,
  card = 'card',
): Tldr => {
  const { kind, agent, members, reasoning, brief, plan, areas = [], autopilot } = proposal
  // The problem is told in the proposal's own words where it has some. `firstSentence` gives an
  // empty text for a missing one, and `||` then takes the standard sentence.
  switch (kind) {
    case 'specialist': {
      // Trimmed first, so a role of mere spaces counts as none and leaves no empty brackets behind
      // the name.
      const role = agent.role.trim()
      const lack = role
        ? `The team has no ${midSentence(role)} yet.`
        : 'The team is missing a skill this work needs.'
      return {
        problem: firstSentence(agent.why) || lack,
        solution: `Add ${agent.name}${role && ` (${role})`} to the team.`,
      }
    }
    case 'setup': {
      // Areas without a `hire` add nothing. When none has one, the sentence says that the manager
      // handles the rest.
      const hires = names(areas.flatMap(({ hire }) => hire ?? []))
      return {
        problem: firstSentence(reasoning) || 'Your business needs a clear setup.',
        solution: `Set up ${names(areas)}${hires ? `, and hire ${hires}` : '. Your manager handles the rest for now'}.`,
      }
    }
    // A team is explained by its brief, not by `reasoning`, which is why `furtherReason` still
    // returns the reason for this kind.
    case 'team':
      return {
        problem: firstSentence(brief) || 'This work is too big for one person.',
        solution: `Create a team led by ${agent.name}${members.length ? `, with ${names(members)}` : ''}.`,
      }
    case 'roster': {
      if (!plan) {
        return {
          problem: firstSentence(reasoning) || 'The project is missing some skills.',
          solution: `Add ${plural(members.length, 'specialist')}: ${names(members)}.`,
        }
      }
      // A long goal is cut to its first sentence before it is quoted; an empty one drops out with
      // its "toward".
      const toward = plan.goal ? ` toward ${quoted(firstSentence(plan.goal))}` : ''
      return {
        problem: firstSentence(reasoning) || 'The project needs a team and a first plan.',
        solution: `Add ${names(members)}, then start a first sprint of ${plural(plan.cards.length)}${toward}.`,
      }
    }
    case 'autopilot':
      // The id of a changed card marks an update to a plan; without it this is a plan for a run. A
      // missing `autopilot` is treated as one with no entries.
      return autopilot?.changedCardId
        ? replanTldr(cardTitle(autopilot.changedCardId), autopilot.changes?.length ?? 0, card)
        : runTldr(autopilot ?? {})
    default:
      // Doesn't compile while a kind is left without a case above.
      return assertNever(kind)
  }
}

/**
 * One change gives "the card after it" and "that card"; three give "the 3 cards after it" and
 * "those 3 cards".
 */
const replanTldr = (changed: string, count: number, card: string): Tldr => ({
  problem: `${quoted(changed)} changed approach, so the ${count === 1 ? card : plural(count, card)} after it may be out of date.`,
  solution: `Update ${count === 1 ? `that ${card}` : `those ${plural(count, card)}`} to match.`,
})

const runTldr = ({ entries = [], budgetUsd, totalUsd }: Partial<AutopilotReplan>): Tldr => {
  const auto = entries.filter(({ tag }) => tag === 'auto').length
  // Each tag other than `auto` counts as needing the person. Of 3 entries with 2 on `auto`, the
  // line says "2 of them" and ends in "1 needs you first".
  const needs = entries.length - auto
  const all = auto === 1 ? 'it' : 'them'
  const about = totalUsd ? `, for about ${money(totalUsd)}` : ''
  // The budget goes before the estimated total. If both are missing or zero, the cost isn't
  // mentioned.
  const cost = budgetUsd ? `, spending up to ${money(budgetUsd)}` : about
  const first = needs ? `; ${needs} ${needs === 1 ? 'needs' : 'need'} you first` : ''
  return {
    problem: `${plural(entries.length)} on the board ${entries.length === 1 ? 'is' : 'are'} waiting to be worked on.`,
    solution: `Autopilot works through ${needs ? `${auto} of them` : all} in order${cost}${first}.`,
  }
}

/** The lead's reason, unless the line about the problem gives all of it already. */
export const furtherReason = ({ kind, reasoning }: Proposal): string | undefined => {
  // For these two kinds the problem line comes from `reasoning`, so a reason of one sentence would
  // stand there twice. One over the limit is cut, no longer equals the full text and is therefore
  // returned. A missing reason gives two empty texts and so undefined.
  const isSaid = (kind === 'setup' || kind === 'roster') && firstSentence(reasoning) === plainText(reasoning)
  return isSaid ? undefined : reasoning
}

/**
 * Includes the ellipsis, so a cut sentence keeps at most 159 characters of its own.
 */
const MAX = 160

/** The opening sentence of a Markdown text, without its marks. */
export const firstSentence = (markdown = ''): string => {
  const plain = plainText(markdown)
  // A mark ends the sentence just before a space or the end of the text. Without one the whole
  // text is taken. The dot in the pattern doesn't match line breaks, so the text must be on one
  // line by now.
  const sentence = /^.*?[.!?](?= |$)/.exec(plain)?.[0] ?? plain
  return sentence.length > MAX ? `${cutText(sentence, MAX - 1).trimEnd()}…` : sentence
}

/**
 * Code blocks go first, so that their dots and numbers aren't read as prose. List numbers go next,
 * because the dot in "1. Write tests" would end the sentence at "1."; the lookahead spares "1.5".
 * Both steps need the line breaks, so the spaces are joined last.
 */
const plainText = (markdown = ''): string =>
  singleSpaced(
    withoutMarks(markdown.replaceAll(/```[^]*?```/g, ' ').replaceAll(/^[ \t]*\d+\.(?!\d)[ \t]*/gm, '')),
  )

/**
 * Up to four names stand in full. Five become three and "2 more", so the remainder is at least 2.
 */
const names = (named: readonly { readonly name: string }[]): string => {
  const all = named.map(({ name }) => name)
  return andList(all.length > 4 ? [...all.slice(0, 3), `${all.length - 3} more`] : all)
}

/** "Copywriter" becomes "copywriter"; "QA tester" stays. */
const midSentence = (role: string): string => role.replace(/^\p{Lu}(?=\p{Ll})/u, first => first.toLowerCase())
