/** What the owner teaches is kept as short sentences: for one hire, for one team, or for the whole business. */
import { addLesson, type Lesson, lessonLines, LONGEST_LESSON } from '../../../shared/agents/lessons'
import { cutText, shorten } from '../../../shared/basics/cutText'
import { newId } from '../../../shared/basics/newId'
import { singleSpaced, unquoted } from '../../../shared/basics/words'
import { LONGEST_KNOWS } from '../../../shared/focused/business'
import { parseLesson } from '../../../shared/focused/managerReplies'
import { appView } from '../../basics/appView'
import type { Office } from '../office'
import { correctionPrompt } from '../prompts/drivePrompts'
import { type Correction, inLastHour } from './driveState'

type Filing = {
  /** The hire or the team that it is for, by its level. */
  readonly agentId?: string | undefined
  readonly areaId?: string | undefined
  /** The chat that shows it, with Undo. */
  readonly chatId?: string | undefined
  /** The lesson that makes room for it in a full list. */
  readonly drop?: string | undefined
}

/** One list of lessons, and whom it binds. */
type LessonList = {
  readonly whom: string
  readonly lessons: readonly Lesson[]
  readonly save: (lessons: readonly Lesson[]) => void
}

const LONGEST_ORIGIN = 80
const LESSONS_PER_HOUR = 6
const MOST_HELD = 10

export const lessonsMethods = {
  /** Files a lesson, unless it is empty or those it is for aren't there. */
  addLessonAt(
    this: Office,
    level: Lesson['level'],
    said: string,
    from: string,
    at: Filing = {},
  ): Lesson | undefined {
    const text = shorten(unquoted(singleSpaced(said)), LONGEST_LESSON)
    const list = listAt(this, level, at)
    if (!text || !list) return undefined
    const lesson = { id: newId(), text, at: Date.now(), from: shorten(from, LONGEST_ORIGIN), level }
    list.save(addLesson(list.lessons, lesson, at.drop))
    if (at.chatId) {
      const shown = `Noted for next time: ${text}`
      this.addMessage(at.chatId, {
        kind: 'note',
        tone: 'info',
        text: shown,
        keep: true,
        lesson: { id: lesson.id },
      })
    }
    this.note(this.leadId, filedNote(list, lesson))
    this.driveChanged()
    return lesson
  },

  /** A lesson, with the list that holds it. */
  lessonHome(
    this: Office,
    lessonId: string,
  ): { readonly lesson: Lesson; readonly list: LessonList } | undefined {
    const lists = [
      ...[...this.state.agents.keys()].map(agentId => hireList(this, agentId)),
      ...this.state.areas.flatMap(({ id: areaId }) => listAt(this, 'team', { areaId }) ?? []),
      businessList(this),
    ]
    return lists
      .flatMap(list => list.lessons.map(lesson => ({ lesson, list })))
      .find(({ lesson }) => lesson.id === lessonId)
  },

  /** An empty text removes the lesson. */
  editLesson(this: Office, lessonId: string, said: string): void {
    const home = this.lessonHome(lessonId)
    if (!home) return
    const { lesson, list } = home
    const text = shorten(singleSpaced(said), LONGEST_LESSON)
    list.save(list.lessons.flatMap(each => (each !== lesson ? each : text ? { ...lesson, text } : [])))
    // A manager that hasn't heard of it yet would learn what the owner just took back.
    if (text !== lesson.text) this.withdrawNote(this.leadId, filedNote(list, lesson))
    this.driveChanged()
  },

  undoLesson(this: Office, lessonId: string): void {
    this.editLesson(lessonId, '')
    for (const [agentId, chat] of this.messages) {
      for (const message of chat.list) {
        if (message.kind !== 'note' || message.lesson?.id !== lessonId || message.lesson.undone) continue
        this.changeMessage(agentId, { ...message, lesson: { id: lessonId, undone: true } })
      }
    }
  },

  /** The owner rewrites what a team needs to know. */
  setAreaKnows(this: Office, areaId: string, knows: string): void {
    if (!this.areaById(areaId)) return
    this.changeArea(areaId, { knows: cutText(knows.trim(), LONGEST_KNOWS) || undefined })
    this.driveChanged()
  },

  /** What the owner taught the whole business, as every agent hears it. */
  businessLessons(this: Office): string {
    const lessons = appView() === 'simple' ? this.state.lessons : []
    return lessonLines('How the owner likes things (learned from their corrections):', lessons)
  },

  // Corrections

  /** Has the manager say whether a correction is a lesson. One that would be a turn too many is held for later. */
  noteCorrection(this: Office, correction: Correction): void {
    const { agentId, said, what, chatId } = correction
    if (!this.drives() || !said.trim()) return
    const { lessonTurns: earlier, pending = [] } = this.state.learning
    const lessonTurns = inLastHour(earlier)
    if (lessonTurns.length >= LESSONS_PER_HOUR || this.autoTurnsBlocked()) {
      return this.saveLearning({ lessonTurns, pending: [...pending, correction].slice(-MOST_HELD) })
    }
    this.saveLearning({ lessonTurns: [...lessonTurns, Date.now()] })
    const hire = this.onTeam(agentId)?.info
    const team = this.areaById(hire?.area)
    this.managerTurn(correctionPrompt(correction, { hire, team, business: this.state.lessons }), reply => {
      const taught = parseLesson(reply)
      const at = { agentId: hire?.id, areaId: team?.id, chatId, drop: taught?.replaces }
      if (taught) this.addLessonAt(taught.level, taught.text, what, at)
    })
  },

  /** Takes up the oldest correction that was held back. */
  flushCorrections(this: Office): void {
    const [first, ...pending] = this.state.learning.pending ?? []
    if (!first || !this.drives() || this.autoTurnsBlocked()) return
    this.saveLearning({ pending })
    this.noteCorrection(first)
  },
}

const filedNote = ({ whom }: LessonList, { text }: Lesson): string => `[Lesson] Filed for ${whom}: ${text}`

const listAt = (
  office: Office,
  level: Lesson['level'],
  { agentId, areaId }: Filing,
): LessonList | undefined => {
  if (level === 'business') return businessList(office)
  if (level === 'hire') return agentId && office.onTeam(agentId) ? hireList(office, agentId) : undefined
  const area = office.areaById(areaId)
  return (
    area && {
      whom: `the ${area.name} team`,
      lessons: area.lessons ?? [],
      save: lessons => office.changeArea(area.id, { lessons }),
    }
  )
}

const businessList = (office: Office): LessonList => ({
  whom: 'the business',
  lessons: office.state.lessons,
  save: lessons => {
    office.state.lessons = lessons
  },
})

const hireList = (office: Office, agentId: string): LessonList => {
  const hire = office.agents.get(agentId)
  return {
    whom: hire?.info.name || 'a hire',
    lessons: office.state.agents.get(agentId)?.lessons ?? [],
    save: lessons => {
      office.saveAgent(agentId, { lessons })
      if (!hire) return
      hire.info = { ...hire.info, lessons }
      office.emitAgent(hire)
    },
  }
}
