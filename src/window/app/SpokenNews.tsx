import { useState } from 'react'
import { createPortal } from 'react-dom'
import { plural } from '../../shared/basics/words'
import { needsCount } from '../focused/needs/officeNeeds'
import { useTopModal } from '../ui/overlays/modal'
import type { Frame } from './useFrame'

/**
 * Tells those who hear the window what others see come in: how many things need them, and that the open chat has an answer.
 * Outside an open dialog nothing is heard, so the words stand in it.
 */
export const SpokenNews = ({ frame: { office, agent, place } }: { readonly frame: Frame }) => {
  const modal = useTopModal()
  const chat = place === 'chat' ? agent : undefined
  const messages = chat && office?.messages[chat.id]
  const replyId = messages?.findLast(message => message.kind === 'assistant' && !message.thought)?.id
  // What stands there on arrival is read there.
  const [arrival, setArrival] = useState({ chatId: chat?.id, replyId })
  if (arrival.chatId !== chat?.id) setArrival({ chatId: chat?.id, replyId })
  const needs = office ? needsCount(office) : 0
  const region = (
    <output className="spoken">
      {needs > 0 && <span>{needs === 1 ? '1 thing needs you' : `${plural(needs, 'thing')} need you`}</span>}
      {chat && replyId !== arrival.replyId && <span key={replyId}>{chat.name} has answered</span>}
    </output>
  )
  return modal ? createPortal(region, modal) : region
}
