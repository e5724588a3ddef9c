/** The rows of a hire's Getting started list are answered, and each answer goes into its instructions for good. */
import type { StartItem } from '../../../shared/agents/agents'
import { cutText } from '../../../shared/basics/cutText'
import { asSentence } from '../../../shared/basics/words'
import type { FieldsOf } from '../../../shared/channels/actions'
import { namesTool } from '../../../shared/focused/connectedTools'
import { LONGEST_MANAGER_ANSWER } from '../../../shared/focused/managerReplies'
import { isAnswerTo, ownerToldIn, withAnswer } from '../../../shared/focused/ownerTold'
import { isWithManager } from '../../../shared/focused/startRows'
import { LONGEST_ANSWER } from '../../../shared/tasks/ownerAnswers'
import { agentFileById, updateAgentFile } from '../../agents/agentFiles'
import { connectedTools } from '../../files/connectedTools'
import type { Office } from '../office'
import { guessPrompt } from '../prompts/startPrompts'
import type { LiveAgent } from './liveAgent'

const NO_GUESS = "Your manager couldn't answer this. Use your judgment and say what you assumed."
const IT_CONNECTS =
  " IT is connecting it; until it's connected, ask the owner for an export or work without it."

export const startAnswersMethods = {
  /** A row as it stands now, with its hire. */
  startRow(
    this: Office,
    agentId: string,
    itemId: string,
  ): { readonly hire: LiveAgent; readonly row: StartItem } | undefined {
    const hire = this.onTeam(agentId)
    const row = hire?.info.start?.items.find(({ id }) => id === itemId)
    return hire && row && { hire, row }
  },

  /** Changes the rows that `patchFor` has a change for. */
  changeStartRows(
    this: Office,
    hire: LiveAgent,
    patchFor: (row: StartItem) => Partial<StartItem> | false,
  ): void {
    const { start } = hire.info
    if (!start) return
    const items = start.items.map(row => {
      const patch = patchFor(row)
      return patch ? { ...row, ...patch } : row
    })
    if (items.some((row, at) => row !== start.items[at])) this.setStart(hire, { ...start, items })
  },

  /** Settles one row. What the hire is `told` of it stands in its instructions after the row's text. */
  settleStartRow(
    this: Office,
    hire: LiveAgent,
    row: StartItem,
    patch: Partial<StartItem>,
    told: string,
  ): void {
    const rows = hire.info.start?.items ?? []
    this.changeStartRows(hire, ({ id }) => id === row.id && patch)
    if (told) this.addStartAnswer(hire.info.id, `- ${row.text} ${told}`, line => isAnswerTo(line, row, rows))
    this.foldStartIfDone(hire)
    // The instructions have it already, and the owner must not be asked for it again.
    this.persistNow()
  },

  /** The owner answers a row, or skips a question. */
  startAnswer(this: Office, { agentId, itemId, answer: said = '', skip }: FieldsOf<'start_answer'>): void {
    const found = this.startRow(agentId, itemId)
    if (found?.row.state !== 'waiting') return
    const { hire, row } = found
    const answer = cutText(said.trim(), LONGEST_ANSWER)
    if (row.kind === 'question' && skip) return this.managerGuess(hire, row)
    if (!answer && row.kind !== 'read') return
    if (row.kind !== 'tool') {
      return this.settleStartRow(hire, row, { state: 'done', answer: answer || undefined }, answer)
    }
    const { name } = hire.info
    const request = `${name} is a new hire and needs this to get started: ${asSentence(row.text)} The owner says the tool is: ${answer}.`
    const told = `The owner uses ${answer}.`
    if (this.handToIt(name, request)) {
      this.settleStartRow(hire, row, { state: 'it', answer, itAt: Date.now() }, told + IT_CONNECTS)
    } else this.settleStartRow(hire, row, { state: 'done', answer }, told)
  },

  /** The manager answers a question that the owner skipped. */
  managerGuess(this: Office, hire: LiveAgent, { id: itemId, text }: StartItem): void {
    this.changeStartRows(hire, ({ id }) => id === itemId && { state: 'guess' })
    this.askSilently(this.leadId, { prompt: guessPrompt(hire.info.name, text) }, reply => {
      const found = this.startRow(hire.info.id, itemId)
      if (found?.row.state !== 'guess') return
      const answer = reply ? cutText(reply, LONGEST_MANAGER_ANSWER) : NO_GUESS
      const told = `${this.managerName()} answered (the owner skipped it): ${answer}`
      this.settleStartRow(found.hire, found.row, { answer, byManager: true }, told)
    })
  },

  /** The owner changes an answer. To change one of the manager's is to correct it. */
  startEdit(this: Office, agentId: string, itemId: string, said: string): void {
    const found = this.startRow(agentId, itemId)
    const answer = cutText(said.trim(), LONGEST_ANSWER)
    if (!found || !answer || (found.row.state !== 'done' && found.row.state !== 'guess')) return
    const { hire, row } = found
    this.settleStartRow(hire, row, { state: 'done', answer, byManager: undefined }, answer)
    if (!row.byManager || row.answer === answer) return
    this.noteCorrection({
      agentId,
      said: `For “${row.text}”, not “${row.answer}” but: ${answer}`,
      what: `The owner changed ${this.managerName()}'s answer to ${hire.info.name}'s getting-started question`,
      chatId: agentId,
    })
  },

  /** The owner has the hire start with rows still open. */
  startAnyway(this: Office, agentId: string): void {
    const hire = this.onTeam(agentId)
    if (hire) this.foldStart(hire, { startedAnyway: true })
  },

  foldStartIfDone(this: Office, hire: LiveAgent): void {
    if (!hire.info.start?.items.some(holdsOpen)) this.foldStart(hire)
  },

  foldStart(this: Office, hire: LiveAgent, how: { readonly startedAnyway?: true } = {}): void {
    const { id, start } = hire.info
    if (!start || start.doneAt) return
    this.setStart(hire, { ...start, ...how, doneAt: Date.now() })
    this.emit({ type: 'attention_resolved', key: `start:${id}` })
    this.releaseStart(hire)
  },

  /** Marks the tools that hires asked for and that IT has connected by now. */
  syncStartTools(this: Office): void {
    const hires = this.hiresNow().filter(({ info }) => info.start?.items.some(({ state }) => state === 'it'))
    const tools = hires.length ? connectedTools(this.folder) : []
    const isConnected = ({ state, answer = '' }: StartItem): boolean =>
      state === 'it' && tools.some(tool => namesTool(answer, tool))
    for (const hire of hires) this.changeStartRows(hire, row => isConnected(row) && { state: 'done' })
  },

  /** Writes an answer into a hire's instructions, in the place of the line that it `replaces` if there is one. */
  addStartAnswer(this: Office, agentId: string, line: string, replaces?: (line: string) => boolean): void {
    const name = this.nameOf(agentId)
    try {
      const file = agentFileById(this.folder, agentId)
      if (!file) throw new Error('Its file is gone, as on a branch that lacks it.')
      updateAgentFile(file.path, { instructions: withAnswer(file.instructions, line, replaces) })
      this.takeInTeam()
    } catch (error) {
      console.error(`Couldn't add an answer to the instructions of ${name}`, error)
      const text = `That answer couldn't be saved in ${name}'s instructions. Tell ${name} here in the chat.`
      this.addMessage(agentId, { kind: 'note', tone: 'error', text })
    }
  },

  /** What a hire was told when it got started, for whoever checks its work. */
  ownerToldOf(this: Office, agentId: string | undefined): string {
    return agentId ? ownerToldIn(agentFileById(this.folder, agentId)?.instructions ?? '') : ''
  },
}

const holdsOpen = (row: StartItem): boolean => row.state === 'waiting' || isWithManager(row)
