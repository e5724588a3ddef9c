/** What the manager is asked in the turns that nobody sees. */
import { type Lesson, MOST_LESSONS } from '../../../shared/agents/lessons'
import { shorten } from '../../../shared/basics/cutText'
import { paragraphs, quoted } from '../../../shared/basics/words'
import type { Task } from '../../../shared/tasks/tasks'
import type { Correction } from '../drive/driveState'

/**
 * Falsy lines drop out, so a caller can write a rule as `condition && text`. With nothing left the
 * result is an empty string, which the `||` fallbacks further down rely on: `['a', false, 'b']`
 * gives "- a" and "- b", and `[]` gives ''.
 */
const bullets = (lines: readonly (string | false)[]): string =>
  lines.flatMap(line => (line ? `- ${line}` : [])).join('\n')

// A hire's question

export type Question = { readonly question: string; readonly options: readonly string[] }

/** With `leadOf`, the lead of that hire's team is asked, and not the manager. */
export const askPrompt = (
  who: string,
  job: Task,
  questions: readonly Question[],
  leadOf?: string,
): string => {
  // Ends in "you" because the sentence runs on in the first paragraph below: with `leadOf` "Ana"
  // it reads "You're Ana's team lead, so you answer first if you can".
  const you = leadOf ? `You're ${leadOf}'s team lead, so you` : 'You'
  // Numbered from 1, since the reply is asked for as "1: …", one line per question. The order of
  // `questions` is thus the only link between an answer and its question.
  const lines = questions.map(({ question, options }, at) => {
    const offered = options.length ? ` Options: ${options.map(quoted).join(', ')}.` : ''
    return `${at + 1}. ${question}${offered}`
  })
  return paragraphs(
    `[A hire's question] ${who} asked the owner this while working on the job “${job.title}”. ${you} answer first if you can, from what you actually know about the business and what the owner has said; the hire carries on with your answer.`,
    `The job's brief:\n${shorten(job.brief, 1500)}`,
    lines.join('\n'),
    `Reply with only one line per question: "1: <the answer>" (an option's words when there are options, or a short plain answer), or "1: ASK <the option you'd recommend>" when you'd be guessing. Money, prices, a promise to a customer, sending anything outside the business, and sign-ins always get ASK. Don't call any tools.`,
  )
}

// The week

type Week = {
  /**
   * Stands as it is right after "[Plan the week]" and before the next sentence, so it has to be a
   * whole sentence with its own full stop.
   */
  readonly reason: string
  /** The manager's id, when it has nobody to hand a job to. */
  readonly soloId: string | undefined
  readonly isFirst: boolean
  readonly tools: readonly string[]
  /** Those who can be given a job, a line each. */
  readonly leads: readonly string[]
  /** The titles of the last finished jobs. */
  readonly finished: readonly string[]
  /** Those of the jobs that are on the board and aren't done. */
  readonly open: readonly string[]
}

export const weekPrompt = ({ reason, soloId, isFirst, tools, leads, finished, open }: Week): string => {
  // Whoever works alone has no lead to name, so each row must carry its own id as the hire, and
  // the team's name tells the rows apart. `leads` is then announced as teams, so its lines have to
  // describe teams in that case.
  const jobs = soloId
    ? `Nobody is hired yet, so you do these jobs yourself: one row per team below, each with hire set to your own id (${soloId}) and team set to the team's name.`
    : 'One first job for each team lead below.'
  // Starts with a space because it is glued to the end of the first plan's rule. It is used only
  // there; in later weeks that whole rule is missing.
  const toWhom = soloId
    ? ''
    : ' Give it to the lead with the fewest getting started questions still waiting on the owner.'
  const rules = bullets([
    `${jobs} Keep each small enough to finish today, and doable now with only what is connected (connected tools: ${tools.join(', ') || 'none'}). If a tool would make a job better, say so in better, and plan the version that works without it.`,
    "Give a job a rhythm when it is work that should come back (posts, a weekly report), and repeatAs, the standing job's name.",
    'Up to three one-tap choices that decide a rhythm or a direction, each with 2 to 4 short options and the one you recommend. Set row to the job it changes, and a rhythm on options that set how often.',
    "Nothing sent to customers, no prices, no new sign-ins: those stay the owner's.",
    isFirst &&
      `This is the business's first plan: give exactly one row quick: true, and put it first. A quick first job finishes in about two minutes with nothing connected (a short note, a list, a first draft of one thing), has size "small", and is internal and easy to redo.${toWhom}`,
  ])
  // An empty list leaves a 0 here, not a text, and `filter(Boolean)` takes it out before the join.
  // With two leads, nothing finished and one open job, the block is the heading, two bullets and
  // the line about the board.
  const who = [
    soloId ? 'Teams (you cover them all):' : 'Team leads:',
    bullets(leads) || '(none)',
    finished.length && `Finished lately: ${finished.map(quoted).join(', ')}`,
    open.length && `On the board already, so don't plan them again: ${open.map(quoted).join(', ')}`,
  ]
  return paragraphs(
    `[Plan the week] ${reason} Write a short plan for this week and call \`propose_week\` once.`,
    rules,
    who.filter(Boolean).join('\n'),
    "Don't call any other tool and don't ask anything. Reply with one short sentence.",
  )
}

// After a job

type Finished = {
  readonly who: string
  readonly title: string
  /**
   * Adds only the words about the review. When false, the prompt doesn't mention a review at all,
   * so the manager isn't told that one failed or is still to come.
   */
  readonly passed: boolean
  /** The manager may start the hire's next step. */
  readonly mayStart: boolean
  readonly team: string | undefined
}

export const followOnPrompt = ({ who, title, passed, mayStart, team }: Finished): string => {
  // Both branches break off at "call", and the sentence is finished below with `suggest_next`.
  // With `mayStart` that becomes the second choice, after `start_next`; without it, it is the only
  // tool named. `team` matters only in the first branch, where a hire without one becomes "them".
  const next = mayStart
    ? `If the plan for ${team ? `the ${team} team` : 'them'} has a clear next step the owner already agreed to (the same kind of work, nothing sent to customers, no new tool), start it with \`start_next\`. Otherwise call`
    : "Don't start anything. Call"
  return `[Job done] ${who} finished “${title}”${passed ? ' and it passed review' : ''}. ${next} \`suggest_next\` with up to three next jobs for the business (one line each), unless good ones are already waiting. Reply with one short sentence; no other tools.`
}

// Learning

type Learner = { readonly name: string; readonly lessons?: readonly Lesson[] }

type Learners = {
  readonly hire: Learner | undefined
  readonly team: Learner | undefined
  readonly business: readonly Lesson[]
}

/**
 * The level is known only once the answer is there, so all three lists are shown, for the hire,
 * the team and the business. Each lesson carries its id in brackets, because REPLACES has to name
 * one of them.
 */
export const correctionPrompt = ({ what, said }: Correction, { hire, team, business }: Learners): string => {
  // Hire "Ana" in team "Sales" gives " (Ana's work, Sales team)". Without a hire nothing is added,
  // even if there is a team; the team is still named where the levels are explained.
  const whose = hire ? ` (${hire.name}'s work${team ? `, ${team.name} team` : ''})` : ''
  const theHire = hire?.name ?? 'the hire'
  const theTeam = team ? `the ${team.name} team` : 'the team'
  // The default covers two cases at once: nobody at that level, and somebody who has no lessons
  // yet. Both end as "none yet", so each level has its paragraph.
  const known = (who: string, lessons: readonly Lesson[] = []): string =>
    lessons.length
      ? `What ${who} already knows:\n${bullets(lessons.map(({ id, text }) => `[${id}] ${text}`))}`
      : `What ${who} already knows: none yet`
  return paragraphs(
    `[A correction from the owner] ${what}${whose}. The owner said: “${shorten(said.trim(), 800)}”`,
    `Is this a lasting preference worth remembering, or a one-off fix for this job only? If it lasts, write it as one short plain sentence the team can follow next time (e.g. "Keep subject lines under six words."), and file it as "hire" (only how ${theHire} should work), "team" (everyone on ${theTeam}) or "business" (everyone).`,
    known(theHire, hire?.lessons),
    known(theTeam, team?.lessons),
    known('the business', business),
    `A list holds at most ${MOST_LESSONS}. If yours repeats or sharpens one above, or the list is full, name the one it replaces.`,
    `Reply with only these lines:
LEVEL: hire | team | business | none
LESSON: <the sentence>
REPLACES: <the [id] it replaces, or nothing>
Don't call any tools.`,
  )
}

/**
 * The lists may come in whole, since `lookBackPrompt` makes its own cut: 8 jobs per team, 8 sent
 * back, 12 learned. It keeps the first ones, so what matters most should stand first.
 */
type PastWeek = {
  /** How many it is about: more than seven when the business was left alone. */
  readonly days: number
  /** The finished jobs, by their team's name. */
  readonly done: ReadonlyMap<string, readonly string[]>
  readonly sentBack: readonly string[]
  readonly learned: readonly string[]
}

export const lookBackPrompt = ({ days, done, sentBack, learned }: PastWeek): string => {
  // One line per team in the map's order. Of 11 jobs the first 8 are named and the other 3 go
  // unmentioned. Only an empty map leads to "Nothing finished."; a team with an empty list would
  // still get a line with its name.
  const teams = [...done].map(([team, jobs]) => `${team}: ${jobs.slice(0, 8).join(', ')}`)
  // A span of seven days or less is always called "seven", so 3 reads as "the last seven days" and
  // 12 as "the last 12 days". The fallbacks bring their own dash because `bullets` returns an
  // empty string for an empty list.
  return paragraphs(
    '[Look back on the week] Write a short look-back for the owner, in plain words and in Markdown, with the headings "What got done" (per team), "Sent back and why", "What each person learned" and "One suggestion" (one thing: a rhythm to change, a hire to add, or a tool to connect). Under 250 words, no preamble.',
    `Done in the last ${days > 7 ? days : 'seven'} days:\n${bullets(teams) || '- Nothing finished.'}`,
    `Sent back:\n${bullets(sentBack.slice(0, 8)) || '- Nothing.'}`,
    `Learned:\n${bullets(learned.slice(0, 12)) || '- Nothing new.'}`,
    "Reply with only the look-back. Don't call any tools.",
  )
}
