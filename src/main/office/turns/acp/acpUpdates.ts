/** The updates that a program sends during a turn: what each one shows the person and has counted. */
import { readFileSync, statSync } from 'node:fs'
import { clip } from '../../../../shared/basics/cutText'
import { fieldsOf, isText } from '../../../../shared/basics/shapes'
import type { ToolMessage } from '../../../../shared/chat/chat'
import { stepLine } from '../../../../shared/chat/stepLine'
import { prettyInput, summarizeTool } from '../../../../shared/chat/toolSummaries'
import { saveOriginalContent } from '../../../files/project/checkpoints'
import { textOf } from '../../../runtimes/acp/protocol'
import type { LiveAgent, TurnRecord } from '../../agents/liveAgent'
import type { Office } from '../../office'
import { MOST_INPUT, MOST_OUTPUT } from '../claude/stream'
import { outOfTurnsPark } from '../claude/turnResult'
import { AcpCall } from './acpCall'
import { isHookNotice, stripEngineWarnings } from './acpTexts'
import type { AcpRun } from './liveAcp'

type Fields = Readonly<Record<string, unknown>>

export const acpUpdatesMethods = {
  onAcpUpdate(this: Office, agent: LiveAgent, sessionId: string, update: Fields): void {
    this.noteAcpChoices(agent, sessionId, update)
    const { turn } = agent
    const run = turn?.acp
    // A session that is loaded plays all its past again.
    if (!turn || !run?.open || run.sessionId !== sessionId || this.disposed) return
    const { open } = run
    const text = textOf(fieldsOf(update.content).text) ?? ''
    switch (update.sessionUpdate) {
      case 'agent_message_chunk':
        if (isHookNotice(text)) return
        if (open.failure === undefined) this.takeAcpText(agent, run, text, textOf(update.messageId))
        else open.failure += text
        return
      case 'agent_thought_chunk':
        run.thought += text
        turn.answered ??= 'partly'
        return this.setActivity(agent, 'thinking', '')
      case 'tool_call':
      case 'tool_call_update':
        return this.takeAcpCall(agent, turn, run, update)
      case 'usage_update': {
        const { amount, currency } = fieldsOf(update.cost)
        if (typeof amount === 'number' && textOf(currency)?.toUpperCase() === 'USD') {
          run.cost = amount
          turn.answeredAt = Date.now()
        }
        return
      }
      case 'session_info_update': {
        // Codex then gives the error as if it were its reply.
        const { _meta: meta } = update
        if (fieldsOf(fieldsOf(fieldsOf(meta).codex).threadStatus).type === 'systemError') open.failure ??= ''
        return
      }
      default:
    }
  },

  takeAcpText(this: Office, agent: LiveAgent, run: AcpRun, text: string, messageId?: string): void {
    const piece = run.text && messageId !== run.messageId ? `\n\n${text}` : text
    run.messageId = messageId
    run.text += piece
    if (run.open && text.trim()) run.open.refusal = undefined
    if (agent.turn) agent.turn.answered ??= 'partly'
    this.acpHeard(agent)
    if (agent.quiet) return
    this.emit({ type: 'delta', agentId: agent.info.id, text: piece })
    this.setActivity(agent, 'writing', '')
  },

  /** What was streamed so far becomes a message in the chat. Gives its text. */
  flushAcpText(this: Office, agent: LiveAgent, thought = false): string {
    const run = agent.turn?.acp
    if (!run?.text || this.disposed) return ''
    const text = stripEngineWarnings(run.text).trim()
    run.text = ''
    this.emit({ type: 'delta_clear', agentId: agent.info.id })
    if (text) run.replied = true
    if (text && !agent.quiet) {
      this.addMessage(agent.info.id, { kind: 'assistant', text, ...(thought && { thought }) })
      this.setStep(agent, stepLine(undefined, text))
    }
    return text
  },

  takeAcpCall(this: Office, agent: LiveAgent, turn: TurnRecord, run: AcpRun, update: Fields): void {
    const { toolCallId: id, sessionUpdate } = update
    if (!isText(id) || !run.open) return
    const call = callOf(turn, run, id, { begins: sessionUpdate === 'tool_call' })
    if (call.isDone) return
    // The program got on by itself after a refusal.
    if (!call.isShown && !call.isHeld) run.open.refusal = undefined
    run.open.madeCall = true
    call.update(update)
    this.acpHeard(agent)
    this.noteAnswered(turn)
    this.showAcpCall(agent, call)
    if (turn.taskId) turn.calls.set(id, call.loopKey)
    this.trackAcpTool(agent, call)
    if (!call.isDone) return

    const isError = call.status === 'failed'
    if (!isError && !call.isHeld) run.open.gotOn = true
    turn.allowedCalls.delete(id)
    for (const path of call.kind === 'edit' ? call.paths : []) {
      if (isError) this.forgetUnchanged(turn, path)
      else this.recordOutput(agent.info.id, 'Edit', path)
    }
    this.countFailure(agent, id, isError, call.output)
    this.noteCall(agent, id, isError, call.output)
    this.countAcpTurn(agent)
    setImmediate(() => this.keepToBudgets(agent))
    this.endStep(agent, id, { isError, output: clip(call.output, MOST_OUTPUT) })
    this.setActivity(agent, 'thinking', '')
  },

  /** Adds a call's line to the chat, and keeps it true: a call may begin with no more than its tool's name. */
  showAcpCall(this: Office, agent: LiveAgent, call: AcpCall): void {
    const { id: agentId } = agent.info
    const { id: toolUseId, kind, title = kind ?? 'Tool', isShown } = call
    const summary = summarizeTool({ description: title })
    const input = call.input ? clip(prettyInput(call.input), MOST_INPUT) : ''
    const line = { name: kind ?? 'tool', summary, input }
    call.isShown = true
    if (!isShown) this.flushAcpText(agent)
    if (!call.isDone) {
      this.setActivity(agent, 'tool', summary)
      this.setStep(agent, stepOf(call, title))
    }
    if (agent.quiet) return
    if (!isShown) return void this.addMessage(agentId, { kind: 'tool', toolUseId, ...line })
    const shown = this.chatOf(agentId).list.findLast(
      (message): message is ToolMessage => message.kind === 'tool' && message.toolUseId === toolUseId,
    )
    if (shown && (shown.summary !== summary || shown.input !== input || shown.name !== line.name)) {
      this.changeMessage(agentId, { ...shown, ...line })
    }
  },

  /** Keeps the files that a call changes for undoing the turn, and lists the command that it runs. */
  trackAcpTool(this: Office, agent: LiveAgent, call: AcpCall): void {
    const { turn } = agent
    if (!turn) return
    if (call.isChange && !call.isDone && !call.isHeld) {
      for (const path of call.paths.filter(one => !turn.files.has(one))) {
        this.rememberOriginal(turn, path)
        call.copiedLate.add(path)
      }
    }
    // A diff's old text may be only the lines around the change. It is the whole file when its new text is.
    for (const { path, oldText, newText } of call.status === 'completed' ? call.diffs : []) {
      if (call.copiedLate.has(path)) this.forgetUnchanged(turn, path)
      if (turn.files.has(path) || !holdsExactly(path, newText)) continue
      turn.files.set(path, saveOriginalContent(this.checkpointDir, turn.id, path, oldText))
    }
    if (call.kind !== 'execute' || call.serverCall || call.isLogged) return
    const command = call.command ?? (call.isDone ? 'command' : undefined)
    if (command === undefined) return
    call.isLogged = true
    this.logCommand(agent, call.id, command)
  },

  /** The protocol has no limit on turns, so each finished call counts as one of a task's. */
  countAcpTurn(this: Office, agent: LiveAgent): void {
    const { turn, abort } = agent
    if (!turn?.acp || !turn.taskId) return
    // The first is the one that `acpHeard` has counted ahead.
    this.countAnswer(turn, String(turn.acp.finishedCalls++))
    const { maxTurns } = this.settings
    const { turnsUsed = 0, turnsFrom = 0 } = this.taskById(turn.taskId) ?? {}
    if (turnsUsed - turnsFrom < maxTurns || agent.pendingPark) return
    agent.pendingPark = outOfTurnsPark(maxTurns)
    setImmediate(() => abort?.abort())
  },
}

const stepOf = ({ command, serverCall }: AcpCall, title: string): string => {
  if (command) return stepLine('Bash', { command })
  return serverCall ? stepLine(serverCall.tool, serverCall.input) : stepLine(undefined, title)
}

/** A turn's record of a call. A program may use the id of one that is done for another that begins. */
export const callOf = (
  { cwd }: TurnRecord,
  { calls }: AcpRun,
  id: string,
  { begins }: { readonly begins: boolean },
): AcpCall => {
  const known = calls.get(id)
  const call = known && !(begins && known.isDone) ? known : new AcpCall(id, cwd)
  calls.set(id, call)
  return call
}

const holdsExactly = (path: string, text: string | undefined): boolean => {
  try {
    const file = statSync(path)
    if (text === undefined || !file.isFile() || file.size !== Buffer.byteLength(text)) return false
    return readFileSync(path, 'utf8') === text
  } catch {
    return false // Nothing is known of it then, and it isn't undone.
  }
}
