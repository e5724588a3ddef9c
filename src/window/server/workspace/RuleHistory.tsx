import { describeRuleChange } from '../../../shared/server/describeRuleChange'
import { api } from '../../app/state/api'
import { useAnswer } from '../../app/state/useAnswer'
import { timeAgo } from '../../ui/format'
import { PrefGroup } from '../../ui/fields/PrefGroup'

type RuleHistoryProps = {
  readonly teamId: string
  /** Another one has it read again. */
  readonly renewal: number
}

/** Who changed a team's rules, and how. Nothing while there is nothing to tell, or no way to know. */
export const RuleHistory = ({ teamId, renewal }: RuleHistoryProps) => {
  const { value: changes } = useAnswer(api.ruleHistory, teamId, String(renewal))
  if (!changes?.length) return null
  return (
    <PrefGroup title="History" hint="Every change to these rules, newest first.">
      <ol className="workspace-history">
        {changes.map(({ id, at, byName, before, after }) => (
          <li key={id}>
            <strong>{byName}</strong> <span className="muted">{timeAgo(at)}</span>
            <ul>
              {describeRuleChange(before, after).map(sentence => (
                <li key={sentence}>{sentence}</li>
              ))}
            </ul>
          </li>
        ))}
      </ol>
    </PrefGroup>
  )
}
