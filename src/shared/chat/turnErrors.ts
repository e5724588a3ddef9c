/** Errors of an agent's turn as the Focused view tells them: a sentence that says what to do. */
import { needsCredit } from '../accounts/apiErrors'
import { PRODUCT_NAME } from '../app/brand'
import { SYSTEM } from '../app/systemWords'

export type PlainError = {
  readonly sentence: string
  /** The AI tool needs an update, the plan a new sign-in, or nothing is connected yet. */
  readonly fix?: 'update' | 'signin' | 'connect'
}

const TRY_AGAIN = "Something went wrong and the team couldn't finish. Please try again in a moment."

const PLAN_REFUSED =
  /^(?:error:\s*)?(ChatGPT|Google AI|Claude) couldn't take this job on your plan|model[^.\n]{0,80}?\bnot supported\b|\bnot supported\b[^.\n]{0,40}?\bmodel\b/i
const OUT_OF_DATE =
  /does not support this model|unsupported model|newer version|update (?:claude|the tool)|too old|needs? an update|upgrade (?:claude|the)|selected model.*(?:may not exist|not available)/i
const SIGNED_OUT =
  /authenticat|oauth|token (?:has )?(?:been )?(?:revoked|expired)|sign(?:ed)?[ -]?in|log ?in|invalid (?:api )?key|\b401\b|subscription/i
/** A key of the person's own that the service refused, in Claude Code's words. */
const KEY_REFUSED = /fix external api key/i
/** What git or GitHub refused. Whoever has to sign in there is still connected to their AI. */
const ABOUT_GIT =
  /^(?:Merged “” into \S+, but couldn't push|Couldn't (?:open|merge|discard)\b[^“:]* “”|The pull request of “”)/
/** Files that can't be read, in Claude Code's words. Sending them once more wouldn't help. */
const UNREADABLE: readonly (readonly [RegExp, string])[] = [
  [/^pdf is password protected/i, 'That PDF has a password. Save a copy without one and send that.'],
  [/^pdf too large/i, 'That PDF is too long to read at once. Send only the pages that matter.'],
  [
    /^the pdf file was not valid/i,
    "That PDF can't be opened. Save it again, or send it as another kind of file.",
  ],
  [
    /image in the conversation could not be processed/i,
    "A picture couldn't be opened. Save it as PNG or JPG and send it again.",
  ],
]
/** The project's folder is away, in the app's own words. What was just written has to be written again then. */
const FOLDER_AWAY = /^The folder [^]+ (?:isn't there|is another one now)[.,]/
const DISK_FULL = /\b(?:ENOSPC|EDQUOT)\b|no space left/i
const NOT_CONNECTED = /isn't installed|not logged in|add your api key|settings → connection/i
const SERVICE_FAILED =
  /^(?:error:|turn ended:|api error|failed to|request failed|overloaded|rate.?limit|network|fetch failed|econn|timed out)|\bAPI Error\b|\b[45]\d\d\b.*\berror\b/i
const TECHNICAL =
  /\/[\w.-]+\/[\w.-]+|exit code|spawn|stderr|stack|token|runtime|\b(?:cli|mcp|acp|codex|agy|npm|node)\b/i
const ERROR_CODE = /\bE[A-Z]{3,}\b/

/** Nothing when the text can be shown as it is. */
export const plainTurnError = (error: string): PlainError | undefined => {
  const text = withoutQuoted(error).trim()
  if (/^stopped\.?$/i.test(text) || ABOUT_GIT.test(text)) return undefined
  const [, unreadableFile] = UNREADABLE.find(([shape]) => shape.test(text)) ?? []
  if (unreadableFile) return { sentence: unreadableFile }
  if (FOLDER_AWAY.test(text)) {
    return {
      sentence:
        "The business's folder isn't there. If it lies on another drive, connect that. Jobs then go on by themselves, and you can write to your team again.",
    }
  }
  if (DISK_FULL.test(text)) {
    return {
      sentence: `Your ${SYSTEM.computer} is out of disk space. Free some up before you close ${PRODUCT_NAME}, so that nothing is lost.`,
    }
  }
  const refused = PLAN_REFUSED.exec(text)
  if (refused) {
    const who = refused[1] ?? 'Your AI plan'
    return {
      sentence: `${who} couldn't take this job on your plan, so it isn't done yet. Try again later, or connect another plan.`,
    }
  }
  if (OUT_OF_DATE.test(text)) {
    return {
      sentence: "Your AI tool is out of date, so it can't do this yet. Update it and the team can carry on.",
      fix: 'update',
    }
  }
  if (/^paused until /i.test(text)) return { sentence: `Your plan's limit is reached. ${resumes(text)}` }
  if (needsCredit(text) && !/^paused:/i.test(text)) {
    return { sentence: 'Your AI plan has no credit left. Add some and the team can carry on.' }
  }
  if (KEY_REFUSED.test(text)) {
    return {
      sentence: "Your API key isn't accepted. Connect with another one and the team can carry on.",
      fix: 'connect',
    }
  }
  if (SIGNED_OUT.test(text) && !/^paused:|not logged in/i.test(text)) {
    return {
      sentence: 'Your AI plan signed you out. Sign in again and the team can carry on.',
      fix: 'signin',
    }
  }
  if (/^paused:.* (?:monthly|month's team) budget/i.test(text)) {
    return {
      sentence: "This month's team budget is used. Work goes on next month, or once a team admin raises it.",
    }
  }
  if (/budget/i.test(text) && /^paused/i.test(text)) {
    return { sentence: 'The team has done enough for today. It carries on tomorrow.' }
  }
  if (/^stopped:.* (?:budget|limit)/i.test(text)) {
    return { sentence: 'That job used more than planned, so it stopped. You can ask for it again.' }
  }
  if (NOT_CONNECTED.test(text)) {
    return {
      sentence: "Your AI plan isn't connected right now. Connect it and the team can carry on.",
      fix: 'connect',
    }
  }
  const unreadable = SERVICE_FAILED.test(text) || TECHNICAL.test(text) || ERROR_CODE.test(text)
  return unreadable ? { sentence: TRY_AGAIN } : undefined
}

/** Whether all there is to say of an error is that something went wrong. */
export const isUnexplained = (error: string): boolean => plainTurnError(error)?.sentence === TRY_AGAIN

/** What stands in curly quotes is a title, which may hold a quote itself, and says nothing of the error. */
const withoutQuoted = (text: string): string => text.replaceAll(/“(?:[^“”]|“[^“”]*”)*”/g, '“”')

const resumes = (text: string): string => {
  const [, time, half] = /^paused until (\d{1,2}(?::?\d{2})?) ?([ap]m)/i.exec(text) ?? []
  return time && half
    ? `The team will carry on at ${time} ${half.toLowerCase()}.`
    : 'The team will carry on when it resets.'
}
