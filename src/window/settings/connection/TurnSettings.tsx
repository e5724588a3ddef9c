import { useState } from 'react'
import { omittedLines } from '../../../shared/accounts/extraVariables'
import { Section } from '../../ui/Section'
import { TextArea } from '../../ui/fields/TextField'
import { CapField } from '../form/CapField'
import type { ConnectionSettingsProps } from './CloudPart'

const EXAMPLE = 'KEY=value, one per line\nANTHROPIC_BASE_URL=https://gateway.example.com'

/** What holds for every turn that is billed by use. */
export const TurnSettings = ({ config, onEdit }: ConnectionSettingsProps) => {
  const [isTyping, setTyping] = useState(false)
  const [omitted] = isTyping ? [] : omittedLines(config.extraEnv ?? '')
  return (
    <section className="connection-part">
      <CapField
        label="Stop a turn after ($)"
        placeholder="no limit"
        className="connection-cap"
        step={0.5}
        value={config.maxTurnUsd}
        onChange={maxTurnUsd => onEdit({ maxTurnUsd })}
      />
      <div className="connection-more">
        <Section title="Extra environment variables" defaultOpen={false}>
          <TextArea
            aria-label="Extra environment variables"
            className="connection-code"
            rows={3}
            spellCheck={false}
            placeholder={EXAMPLE}
            hint={omitted && `This line isn't KEY=value, so it sets nothing: ${omitted}`}
            value={config.extraEnv ?? ''}
            onChange={extraEnv => onEdit({ extraEnv })}
            onFocus={() => setTyping(true)}
            onBlur={() => setTyping(false)}
          />
        </Section>
      </div>
    </section>
  )
}
