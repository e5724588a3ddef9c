import { Section } from '../../ui/Section'
import { TextArea } from '../../ui/fields/TextField'
import type { ConnectionSettingsProps } from './CloudPart'

const EXAMPLE = 'KEY=value, one per line\nANTHROPIC_BASE_URL=https://gateway.example.com'

/** What holds for every turn that is billed by use. */
export const TurnSettings = ({ config, onEdit }: ConnectionSettingsProps) => (
  <section className="connection-part">
    <label className="connection-line">
      Stop a turn after
      <span className="connection-dollars">
        $
        <input
          type="number"
          className="text-field"
          min={0}
          step={0.5}
          placeholder="no limit"
          value={config.maxTurnUsd ?? ''}
          onChange={({ target: { value } }) =>
            onEdit({ maxTurnUsd: value === '' ? undefined : Number(value) })
          }
        />
      </span>
    </label>
    <div className="connection-more">
      <Section title="Extra environment variables" defaultOpen={false}>
        <TextArea
          aria-label="Extra environment variables"
          className="connection-code"
          rows={3}
          spellCheck={false}
          placeholder={EXAMPLE}
          value={config.extraEnv ?? ''}
          onChange={extraEnv => onEdit({ extraEnv })}
        />
      </Section>
    </div>
  </section>
)
