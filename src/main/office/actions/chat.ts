/** Talking to agents, and how they run. */
import { defaultEffortFor } from '../../../shared/accounts/effort'
import { DIFFICULTIES } from '../../../shared/accounts/ladder'
import { isCutForAgents, LONG_PROFILE } from '../../../shared/agents/context'
import { addToProfile, profileLines } from '../../../shared/agents/profile'
import type { ChatAction } from '../../../shared/channels/actions'
import type { ChatMessage } from '../../../shared/chat/chat'
import { appView } from '../../basics/appView'
import { readProfile, writeProfile } from '../../files/profile'
import type { Office } from '../office'
import type { Handlers } from './handlers'

export const CHAT_ACTIONS: Handlers<ChatAction> = {
  send: (office, { agentId, text, uploads = [], viaDrive, clarify, newTopic, noPlan }) => {
    const said = text.trim()
    // A message may consist of files alone, but not of blanks alone.
    if (!said && !uploads.length) return
    // Just a question to the lead, without files, can be answered by a look-back.
    const isForLookBack = agentId === office.leadId && !uploads.length && HOW_IT_GOES.test(said)
    // When the office doesn't drive or its automatic turns are blocked, the same question goes to
    // the lead as an ordinary message.
    if (isForLookBack && office.drives() && !office.autoTurnsBlocked()) return lookBack(office, said)
    return office.sendUserMessage(agentId, said, { uploads, driver: viaDrive, clarify, newTopic, noPlan })
  },
  stop: (office, { agentId }) => office.stop(agentId),
  clear: (office, { agentId }) => office.clear(agentId),

  load_older: (office, { agentId }) => {
    // Undefined when this chat isn't loaded, which for a former teammate means reading it now. For
    // anybody else the action ends below.
    const chat = office.messages.get(agentId)
    // That of somebody who has left the team is read once it is opened.
    if (!chat && office.state.former.some(({ id }) => id === agentId))
      return showRead(office, agentId, office.chatOf(agentId).list)
    const [oldest] = chat ?? []
    // Stops when the chat is empty, as there is no message to read back from, or when the log is
    // known to hold nothing older.
    if (!chat || !oldest || !office.olderMessages.get(agentId)) return
    const { messages, more } = office.log.older(agentId, oldest.id)
    // The older messages go in front, so the first entry stays the oldest and the next call reads
    // on from there.
    chat.replaceAll([...messages, ...chat])
    // Must be set before `showRead`, which takes its `more` from this map.
    office.olderMessages.set(agentId, more)
    showRead(office, agentId, messages)
  },

  chat_ask: (office, { agentId, text, channelId, channelName, from, context }) => {
    const agent = office.mustGet(agentId)
    // The chat shows just the question and who asked it. The channel's recent messages go into the
    // prompt alone.
    office.addMessage(agentId, { kind: 'user', text: `From #${channelName}, ${from}: ${text}` })
    const prompt = [
      `${from} mentioned you in the team chat channel #${channelName}.`,
      'Your reply is posted back to that channel for the whole team, so answer directly and keep it short.',
      `\nRecent messages in the channel:\n${context}`,
      `\n${from}: ${text}`,
    ]
    // `replyTo` names the channel that the answer is meant for.
    office.enqueue(agent, { prompt: prompt.join('\n'), source: 'user', replyTo: channelId })
  },

  profile_offer_decide: (office, { agentId, messageId, save }) => {
    const offer = office.messages.get(agentId)?.get(messageId)
    // An offer is decided once. A second click, or an id of another kind of message, changes
    // nothing.
    if (offer?.kind !== 'profile_offer' || offer.resolved) return
    // Worked out even for a dismissal, but written just on saving. The same result serves the
    // length check below, so that check sees what was saved.
    const profile = addToProfile(readProfile(), offer.field, offer.value)
    if (save) writeProfile(profile)
    office.changeMessage(agentId, { ...offer, resolved: save ? 'saved' : 'dismissed' })
    if (save && isCutForAgents(profileLines(profile), 'person'))
      office.addMessage(agentId, { kind: 'note', tone: 'info', text: LONG_PROFILE })
  },
  push_offer_decide: (office, { messageId, push }) => office.decidePush(messageId, push),
  card_changes_resolve: (office, { agentId, messageId, outcome }) => {
    const shown = office.messages.get(agentId)?.get(messageId)
    // A card message without changes has nothing to settle, and one that was settled keeps its
    // first outcome.
    if (shown?.kind !== 'card' || !shown.changes || shown.resolved) return
    office.changeMessage(agentId, { ...shown, resolved: outcome })
  },
  permission_decision: (office, { id, allow, always, answers }) =>
    office.decidePermission(id, { allow, always, answers }),
  turn_undo: (office, { turnId }) => office.undoByHand(turnId),

  set_model: (office, { agentId, model }) =>
    appView() === 'simple' ? office.refuseInFocused() : office.setModel(agentId, model),
  set_effort: (office, { agentId, effort }) => {
    const agent = office.mustGet(agentId)
    // The model reported for the agent comes first, then the one in its configuration, then the
    // office's default.
    const model = agent.info.model ?? agent.config.model ?? office.settings.defaults.model
    // No effort means back to the model's default. That value is stored itself, so a later change
    // of model doesn't alter it here.
    const chosen = effort ?? defaultEffortFor(model)
    agent.info = { ...agent.info, effort: chosen }
    office.saveAgent(agentId, { effort: chosen })
    office.emitAgent(agent)
  },
  set_permission_mode: (office, { agentId, mode }) => {
    // The Simple view refuses just this one mode; the other modes can be set from there too.
    if (appView() === 'simple' && mode === 'bypassPermissions') return office.refuseInFocused()
    const agent = office.mustGet(agentId)
    agent.info = { ...agent.info, permissionMode: mode }
    office.saveAgent(agentId, { permissionMode: mode })
    office.emitAgent(agent)
    // Asked for after the new mode is in place. It may differ from the chosen mode, so the running
    // turn and the waiting permissions both get this one.
    const liveMode = office.liveMode(agent)
    // A turn that is ending may not take it any more, and the next one starts in the new mode.
    agent.stream?.setPermissionMode(liveMode).catch(() => undefined)
    // Requests that already wait are gone through again, since the new mode may settle them
    // without the person.
    office.releasePermissions(agent, liveMode)
  },
  start_shift_reset: (office, { agentId, difficulty }) => {
    // With a difficulty just that one's shift is cleared, without one those of all difficulties.
    for (const each of difficulty ? [difficulty] : DIFFICULTIES) office.setShift(agentId, each, undefined)
  },
}

/** Shows messages that were just read from a chat's log, and the tasks that they point at. */
const showRead = (office: Office, agentId: string, messages: readonly ChatMessage[]): void => {
  const taskIds = messages.flatMap(message => (message.kind === 'task' ? message.taskId : []))
  // Several messages can point at one task, and the set sends it once. Tasks that are no longer
  // known are skipped.
  for (const id of new Set(taskIds)) {
    const task = office.taskById(id)
    if (task) office.emit({ type: 'task', task })
  }
  // Comes before the messages are fetched again below, because settling can change them in the
  // chat.
  office.settleNeeds(agentId)
  const chat = office.chatOf(agentId)
  // Takes the chat's present version of each message, not the one read from the log. An id that
  // the chat doesn't hold is left out.
  const settled = messages.flatMap(({ id }) => chat.get(id) ?? [])
  const more = office.olderMessages.get(agentId) ?? false
  office.emit({ type: 'messages_older', agentId, messages: settled, more })
}

/**
 * Matches the whole text, in any case: "How's my team doing?" and "how is the team doing" do, "How
 * is the team doing today?" doesn't.
 */
const HOW_IT_GOES = /^how(?:['’]s| is) (?:the|my) team doing\??$/i

/** The manager writes down what the team did, in the place of an answer. */
const lookBack = (office: Office, said: string): void => {
  office.seeWelcome()
  office.addMessage(office.leadId, { kind: 'user', text: said })
  // `asked` marks that the person wanted it, as opposed to a look-back that comes by itself.
  office.maybeLookBack({ asked: true })
  // The note tells where the result will appear, because the look-back isn't posted as a reply in
  // this chat.
  const text = `${office.managerName()} is writing a short look-back. It'll be under Ready to read.`
  office.addMessage(office.leadId, { kind: 'note', tone: 'info', text })
}
