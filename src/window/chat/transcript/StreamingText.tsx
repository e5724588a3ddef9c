import { useStreaming } from '../../app/state/streaming'
import { Markdown } from '../../markdown/Markdown'

type StreamingTextProps = { readonly projectId: string; readonly agentId: string }

/** The reply that an agent is writing. A new word draws only this, and in it only the last paragraph. */
export const StreamingText = ({ projectId, agentId }: StreamingTextProps) => {
  const text = useStreaming(projectId, agentId)
  return (
    <div className="streaming">
      <Markdown text={text} growing />
    </div>
  )
}
