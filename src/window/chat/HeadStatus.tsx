import type { AgentInfo } from '../../shared/agents/agents'
import { dotted } from '../../shared/basics/words'
import type { OfficeState } from '../app/state/officeState'
import { statusLook } from '../focused/people/status'
import { Status } from '../ui/signs/Dot'

type HeadStatusProps = { readonly agent: AgentInfo; readonly office: OfficeState }

/** How an agent stands, in the words that the sidebar and the home have for it. */
export const HeadStatus = ({ agent, office }: HeadStatusProps) => {
  const { dot, word, detail, title } = statusLook(agent, office)
  return (
    <span className="head-status" data-tip={title}>
      <Status tone={dot}>
        <span className="clip">{dotted(word, detail)}</span>
      </Status>
    </span>
  )
}
