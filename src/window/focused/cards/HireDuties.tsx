import type { ProposedHire } from '../../../shared/agents/proposals'
import { visibleText } from '../../markdown/visibleText'
import './HireDuties.css'

/** What a suggested hire would own, what they wouldn't touch, and who checks their work. */
export const HireDuties = ({ hire }: { readonly hire: ProposedHire }) => {
  const duties = Object.entries({
    'Responsible for': hire.responsibilities,
    "Won't touch": hire.scope,
    'Checked by': hire.check,
  }).filter(([, text]) => text)
  return (
    duties.length > 0 && (
      <dl className="hire-duties">
        {duties.map(([label, text = '']) => (
          <div key={label}>
            <dt className="muted">{label}</dt>
            <dd>{visibleText(text)}</dd>
          </div>
        ))}
      </dl>
    )
  )
}
