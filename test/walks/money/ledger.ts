/**
 * What the person has asked for, and whether each call to a model leads back to it. Steps note what the person does; the
 * ledger judges each call as it begins.
 */
import type { Office } from '../../../src/main/office/office'
import { DAY, HOUR, MINUTE } from '../../../src/shared/basics/durations'
import { localDay } from '../../../src/shared/basics/localDay'
import { RESUME_PROMPT, UNREACHED_PROMPT } from '../../../src/shared/chat/turnNotes'
import type { Task } from '../../../src/shared/tasks/tasks'
import { disk } from '../core/disk'
import { type Call, model, type Request } from '../core/model'
import { TASK_CAP } from './caps'
import { OWN_QUESTIONS } from './ownQuestions'

export const ASKED_FOR =
  'Each call to a model leads back to one thing that the person did, and serves it once.'
export const HELD = 'What the person stopped, paused or put off begins only when they have it go on.'
export const CAPPED = 'Money that is used up waits for the person.'
export const SAME_PRICE = 'The same job costs on its thirtieth day what it cost on its first.'

/** How the cards are held that go on with their run once the person has that go on. */
const WITH_RUN: ReadonlySet<string | undefined> = new Set(['paused', 'stopped with the plan'])

type Breach = { readonly promise: string; readonly what: string }

const breach = (promise: string, what: string): Breach => ({ promise, what })

/** After such an end, the person needn't say anything for a turn to go on. */
const GOES_ON: ReadonlySet<Call['end']> = new Set([
  'killed',
  'no turns',
  'limit',
  'no network',
  'signed out',
  'no credit',
])

/** After such an end, the work goes on as soon as it can. */
const CUT_OFF_ENDS: ReadonlySet<Call['end']> = new Set([
  'killed',
  'limit',
  'no network',
  'signed out',
  'no credit',
])

/** What an agent hears when a talk that was cut off goes on. What the person wrote meanwhile may stand below. */
const CUT_OFF: readonly string[] = [RESUME_PROMPT, UNREACHED_PROMPT]

/** The quiet after which the manager plans the week. */
const QUIET_MS = 20 * MINUTE

type Unsaved = {
  readonly underWay: readonly Call[]
  readonly checked: readonly string[]
  /** The first call that came after, and the first request. */
  readonly from: number
  readonly fromRequest: number
  readonly started: ReadonlySet<string>
  readonly held: ReadonlyMap<string, string>
  readonly paused: ReadonlyMap<string, ReadonlySet<string>>
  readonly reasons: ReadonlyMap<string, string>
}

export class Ledger {
  /** The cards that may be worked on. */
  #started: ReadonlySet<string> = new Set()
  /** Those that the person has ever had worked on themselves. */
  readonly #byHand = new Set<string>()
  /** Those that the person has stopped since, and how. */
  #held: ReadonlyMap<string, string> = new Map()
  /** The standing jobs that the person has paused, and the tasks that there were by then. */
  #paused: ReadonlyMap<string, ReadonlySet<string>> = new Map()
  /** The titles of the jobs that the person agreed to before there was a card. */
  readonly #agreed = new Set<string>()
  /** By task: what has happened since its last turn that calls for another. */
  #reasons: ReadonlyMap<string, string> = new Map()
  /** The tasks whose work was being checked when the app ended. */
  #checked: ReadonlySet<string> = new Set()
  /** The calls that ended because the person stopped them, or has to say something first. */
  readonly #stopped = new Set<Call>()
  /** Those in which an agent asked the person something. */
  readonly #asking = new Set<Call>()
  /** The calls that may come once more: the app couldn't write down how they ended, or the person asks for that. */
  readonly #forgotten = new Set<Call>()
  /** How things stood when the disk filled up. */
  #unsaved: Unsaved = {
    underWay: [],
    checked: [],
    from: 0,
    fromRequest: 0,
    started: this.#started,
    held: this.#held,
    paused: this.#paused,
    reasons: this.#reasons,
  }
  readonly #calls: Call[] = []
  /** What was paid for while the disk was full, and the app ended before it could note that. */
  readonly unsaved = new Set<Request>()
  #breaches: readonly Breach[] = []
  /** Since when the person has had the business on screen in the Focused view. */
  #seenSince: number | undefined

  /** The person has cards worked on. */
  start(cardIds: readonly string[]): void {
    for (const id of cardIds) this.#byHand.add(id)
    this.#begin(cardIds)
  }

  #begin(cardIds: readonly string[]): void {
    this.#started = new Set([...this.#started, ...cardIds])
    this.#held = new Map([...this.#held].filter(([id]) => !cardIds.includes(id)))
  }

  /** They have a run go on that they had paused. What they stopped or put back by itself stays so. */
  goOn(cardIds: readonly string[]): void {
    this.start(cardIds.filter(id => !this.#held.has(id) || WITH_RUN.has(this.#held.get(id))))
  }

  /** They agree to jobs of which there is no card yet, or don't want them. */
  agree(titles: readonly string[], how: 'yes' | 'not now' = 'yes'): void {
    for (const title of titles) {
      if (how === 'yes') this.#agreed.add(title)
      else this.#agreed.delete(title)
    }
  }

  /** They want them left alone. */
  hold(cardIds: readonly string[], how: string): void {
    this.#started = new Set([...this.#started].filter(id => !cardIds.includes(id)))
    const held = cardIds.filter(id => !WITH_RUN.has(how) || !this.#held.has(id))
    this.#held = new Map([...this.#held, ...held.map(id => [id, how] as const)])
  }

  /** Something calls for another turn of a task. */
  because(taskId: string | undefined, reason: string): void {
    if (taskId) this.#reasons = new Map([...this.#reasons, [taskId, reason]])
  }

  /** The person looks at the business in the Focused view, or a switch of the view begins that anew or ends it. */
  see(how?: 'anew' | 'not at all'): void {
    if (how) this.#seenSince = undefined
    if (how !== 'not at all') this.#seenSince ??= Date.now()
  }

  /** Whatever was noted under a later time counts as long past from then on. */
  clockGoesAhead(): void {
    if (this.#seenSince !== undefined) this.#seenSince = Math.min(this.#seenSince, Date.now())
  }

  /** How they had a card left alone, if they did. */
  heldAs(cardId: string): string | undefined {
    return this.#held.get(cardId)
  }

  /** They pause a standing job, or have it go on. */
  pause(office: Office, routineId: string, paused: boolean): void {
    const others = [...this.#paused].filter(([id]) => id !== routineId)
    const tasks = new Set(office.state.tasks.list.map(({ id }) => id))
    this.#paused = new Map(paused ? [...others, [routineId, tasks]] : others)
  }

  /** What an agent is at stops, and goes on only by the person's word. */
  stop(agentId: string): void {
    const call = this.#calls.findLast(({ asker }) => asker?.agentId === agentId)
    if (call && !call.end) this.#stopped.add(call)
  }

  wasStopped(call: Call): boolean {
    return this.#stopped.has(call)
  }

  /** An agent asks the person something, which ends its turn. */
  ask(call: Call): void {
    this.stop(call.asker?.agentId ?? '')
    this.#asking.add(call)
  }

  /** They put away the report of a task that failed, so nothing tries that again. */
  putAway(taskId: string): void {
    const call = this.#calls.findLast(({ asker }) => asker?.task?.id === taskId)
    if (call) this.#stopped.add(call)
  }

  /** The person asks for something once more that the app puts to a model in these words. */
  askAgain(question: RegExp): void {
    for (const call of this.#calls) if (question.test(call.prompt)) this.#forgotten.add(call)
  }

  /** The disk is full from now on, while these calls are under way and the work of these tasks is checked. */
  noteFull(underWay: readonly Call[], checked: Iterable<string>): void {
    const [started, held, paused, reasons] = [this.#started, this.#held, this.#paused, this.#reasons]
    const [from, fromRequest] = [this.#calls.length, model.requests.length]
    this.#unsaved = { underWay, from, fromRequest, started, held, paused, reasons, checked: [...checked] }
  }

  /** The app ends while the work of these tasks is checked. */
  noteEnd(checked: Iterable<string>): void {
    this.#checked = new Set([...checked, ...(disk.isFull ? this.#unsaved.checked : [])])
    if (!disk.isFull) return
    // The app remembers nothing of what came after, and says so while the disk is full.
    const { underWay, from, fromRequest, started, held, paused, reasons } = this.#unsaved
    ;[this.#started, this.#held, this.#paused, this.#reasons] = [started, held, paused, reasons]
    for (const call of [...underWay, ...this.#calls.slice(from)]) this.#forgotten.add(call)
    for (const request of model.requests.slice(fromRequest)) this.unsaved.add(request)
  }

  /** The latest turns of all that was cut off by no word of the person's. */
  cutOff(): readonly Call[] {
    const latest = new Map<string, Call>()
    for (const call of this.#calls) {
      const { agentId = '', item, card } = call.asker ?? {}
      if (item?.taskId || item?.source === 'user') latest.set(card?.id ?? agentId, call)
    }
    return [...latest.values()].filter(call => {
      const { card, item } = call.asker ?? {}
      const isOff = card ? CUT_OFF_ENDS.has(call.end) : item?.source === 'user' && call.end === 'limit'
      return (
        isOff && !this.#stopped.has(call) && !this.#forgotten.has(call) && !this.#held.has(card?.id ?? '')
      )
    })
  }

  /** What has broken a promise since this was last asked. */
  take(promise: string): readonly string[] {
    const found = this.#breaches.filter(each => each.promise === promise)
    this.#breaches = this.#breaches.filter(each => each.promise !== promise)
    return found.map(({ what }) => what)
  }

  begun(office: Office, call: Call): void {
    const found = this.#problemOf(office, call)
    this.#calls.push(call)
    if (found) this.#breaches = [...this.#breaches, found]
    const { item, task, card } = call.asker ?? {}
    if (!task || !item?.taskId) return
    this.#reasons = new Map([...this.#reasons].filter(([id]) => id !== task.id))
    // Told once, or each turn on it would tell it again.
    if (card) this.#begin([card.id])
  }

  /** Whether a call's end calls for another by itself. */
  #goesOn(call: Call): boolean {
    // The app stops a turn itself for a limit or a budget that holds back all work.
    const isByApp = call.end === 'stopped' && !this.#stopped.has(call)
    // With a clock that was wrong, one call may have spent on several days.
    const spentAt = (): readonly number[] => [
      call.at,
      ...model.requests.filter(request => request.call === call).map(({ at }) => at),
    ]
    const today = localDay(Date.now())
    const wasOutThen = call.end === 'no budget' && spentAt().some(at => localDay(at) !== today)
    return GOES_ON.has(call.end) || this.#forgotten.has(call) || isByApp || wasOutThen
  }

  #problemOf(office: Office, call: Call): Breach | undefined {
    const { item, task } = call.asker ?? {}
    if (item?.taskId && task) return this.#problemOfWork(office, call, task)
    if (item?.prompt.startsWith('[Plan the week]')) return this.#problemOfWeek(call)
    if (item?.prompt.startsWith('[Look back on the week]')) return this.#problemOfLookBack(call)
    if (CUT_OFF.some(words => call.prompt.startsWith(words))) return this.#problemOfCutOff(call)
    const isOwn = item?.source !== 'user'
    const question = item ? call.prompt : call.role
    if (isOwn && !OWN_QUESTIONS.some(known => known.test(question))) {
      return breach(ASKED_FOR, `A model is asked what nothing accounts for: ${firstWords(question)}`)
    }
    const asked = this.#calls.filter(other => isSame(other, call))
    const last = asked.at(-1)
    if (!last || this.#goesOn(last)) return undefined
    const before = asked.filter(other => !this.#goesOn(other))
    if (before.length < Math.max(1, this.#cardsIn(office, call.prompt))) return undefined
    return breach(
      ASKED_FOR,
      `${call.asker?.name ?? 'A model'} is asked a second time: ${firstWords(call.prompt)}`,
    )
  }

  /** How many cards a question may be about: those of one name are asked about in the same words. */
  #cardsIn(office: Office, question: string): number {
    if (!question.startsWith("[A hire's question]"))
      return office.board.list.filter(({ title }) => question.includes(title)).length
    // Each day of a standing job may ask the same. Its card counts only if it did, and also once it's deleted.
    const asking = [...this.#asking].filter(({ asker }) => question.includes(`“${asker?.task?.title}”`))
    return new Set(asking.map(({ asker }) => asker?.card?.id)).size
  }

  /** An agent goes on with a talk that ended too early. */
  #problemOfCutOff({ asker }: Call): Breach | undefined {
    const before = this.#calls.findLast(
      other => other.asker?.agentId === asker?.agentId && !other.asker?.item.taskId,
    )
    if (before && this.#goesOn(before)) return undefined
    return breach(ASKED_FOR, `${asker?.name} is asked to go on, though nothing was cut off.`)
  }

  #problemOfWork(office: Office, call: Call, task: Task): Breach | undefined {
    const { name = '', card, item } = call.asker ?? {}
    const title = `“${task.title}”`
    const held = card && this.#held.get(card.id)
    if (held) return breach(HELD, `${name} works on ${title}, which the person ${held}.`)
    const before = this.#calls.findLast(({ asker }) => asker?.item.taskId === task.id)
    if (before) {
      const { costUsd = 0, budgetFrom = 0 } = task
      const isCut = before.end === 'no budget' || before.end === 'stopped'
      const isUsedUp = isCut && costUsd - budgetFrom >= TASK_CAP
      if (this.#reasons.has(task.id) || (this.#goesOn(before) && !isUsedUp)) return undefined
      if (isUsedUp) {
        const why = item?.answersCard
          ? 'because the person wrote to its agent'
          : `on ${task.escalation?.label}`
        return breach(
          CAPPED,
          `${title} goes on ${why}, though its budget is used up and nobody gave it more.`,
        )
      }
      if (this.#checked.has(task.id)) {
        return breach(
          ASKED_FOR,
          `${name} is asked again to work on ${title}, though the app was ended while its checks ran.`,
        )
      }
      const how = before.end === 'replied' ? 'had finished' : `had ended (${before.end})`
      return breach(
        ASKED_FOR,
        `${name} is asked again to work on ${title}. It ${how}, and nothing has happened since.`,
      )
    }
    if (card && this.#started.has(card.id)) return undefined
    if (task.routineId) return this.#problemOfStandingJob(office, call, task)
    if (!card || this.#agreed.has(task.title)) return undefined
    const isPulled = office
      .chatOf(office.leadId)
      .list.some(message => message.kind === 'note' && message.text.includes(`Pulled forward ${title}`))
    const how = isPulled ? ' An idle agent took it from To do.' : ''
    return breach(ASKED_FOR, `${name} works on ${title}, which nobody has started.${how}`)
  }

  #problemOfStandingJob(office: Office, call: Call, { id, title, routineId = '' }: Task): Breach | undefined {
    // One that was in its agent's queue by then may still be done.
    if (this.#paused.get(routineId)?.has(id) === false) {
      return breach(HELD, `The standing job “${title}” begins, which the person paused.`)
    }
    const runs = office.state.tasks.list.map(run => run.id)
    const last = this.#calls.findLast(({ asker }) => {
      if (asker?.task?.routineId !== routineId) return false
      // An earlier one, which the person took up again while this one was in its agent's queue, is theirs.
      const isTheirs = this.#byHand.has(asker.card?.id ?? '')
      return !(isTheirs && runs.indexOf(asker.task.id) > runs.indexOf(id))
    })
    // The same job tries again.
    if (last && this.#goesOn(last) && last.asker?.card?.id === call.asker?.card?.id) return undefined
    const begins = `The standing job “${title}” begins`
    if (last && this.#forgotten.has(last)) {
      return breach(ASKED_FOR, `${begins} once more after a restart on a full disk.`)
    }
    const first = last && this.#calls.find(({ asker }) => asker?.task?.id === last.asker?.task?.id)
    if (first && localDay(first.at) === localDay(call.at))
      return breach(ASKED_FOR, `${begins} twice on one day.`)
    // One that the person put off or did themselves, or whose report they put away, waits for nothing any more.
    const lastCard = office.board.get(last?.asker?.card?.id)
    // Whoever gets it from them later has to be started as well.
    const isPutOff = lastCard?.column === 'todo' && lastCard.stoppedRun === last?.asker?.task?.id
    const isOver = this.#held.has(last?.asker?.card?.id ?? '') || isPutOff || lastCard?.column === 'done'
    const isOff = last && (isOver || this.#stopped.has(last))
    if (last && GOES_ON.has(last.end) && !isOff) {
      return breach(ASKED_FOR, `${begins} anew, though the one before still waits (${last.end}).`)
    }
    const lastTurn = this.#calls.findLast(({ asker }) => asker?.agentId === call.asker?.agentId)
    // A turn may last for a day. What it held is paid anew only an hour after its last request.
    const lastAt =
      model.requests.findLast(request => request.call === lastTurn)?.at ?? lastTurn?.at ?? call.at
    const hours = Math.round((call.at - lastAt) / HOUR)
    if (!call.carried || hours <= 1) return undefined
    const what = `The standing job “${title}” begins with ${call.carried} tokens of what its agent did ${hours} hours ago.`
    return breach(SAME_PRICE, what)
  }

  #problemOfWeek({ at }: Call): Breach | undefined {
    const what = 'The manager is asked to plan the week'
    if (this.#seenSince === undefined) {
      return breach(ASKED_FOR, `${what}, though nobody has opened the business in the Focused view.`)
    }
    const before = this.#calls.filter(({ prompt }) => prompt.startsWith('[Plan the week]'))
    const last = before.at(-1)
    // One that couldn't be served is tried again, and the clock may have been set back since it was due.
    const tries = before.slice(before.findLastIndex(call => !this.#goesOn(call)) + 1)
    const sinceSwitch = Math.max(at, ...tries.map(each => each.at)) - this.#seenSince
    if (sinceSwitch >= 0 && sinceSwitch < QUIET_MS) {
      const minutes = Math.round(sinceSwitch / MINUTE)
      return breach(ASKED_FOR, `${what} ${minutes} minutes after the person came to the Focused view.`)
    }
    const isOthers = ({ asker }: Call): boolean =>
      asker?.item.source === 'user' || (asker?.task !== undefined && !asker.task.routineId)
    const hasWorked = this.#calls.slice(last?.number ?? 0).some(isOthers)
    if (!last || this.#goesOn(last) || hasWorked || at - last.at >= 7 * DAY) return undefined
    if (last.end === 'stopped') return breach(HELD, `${what} again, though the person stopped that.`)
    return breach(ASKED_FOR, `${what} again, though only standing jobs have ended since the last time.`)
  }

  #problemOfLookBack({ at }: Call): Breach | undefined {
    if (this.#seenSince === undefined)
      return breach(ASKED_FOR, 'The manager is asked to look back, though the person left the Focused view.')
    const last = this.#calls.findLast(({ prompt }) => prompt.startsWith('[Look back on the week]'))
    if (!last || this.#goesOn(last) || at - last.at >= 7 * DAY) return undefined
    return breach(ASKED_FOR, 'The manager is asked to look back twice in a week.')
  }
}

/** Whether two calls ask the same: a card's work is reviewed once for each run of it. */
const isSame = (a: Call, b: Call): boolean =>
  a.prompt === b.prompt && a.role === b.role && a.asker?.card?.taskId === b.asker?.card?.taskId

const firstWords = (text: string): string => `“${text.trim().slice(0, 80)}…”`
