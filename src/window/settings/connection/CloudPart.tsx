/*
 * Draws one text field for each setting that CLOUD_FIELDS lists for the chosen provider. It keeps
 * no state: values come from the config, and each keystroke goes back through onEdit.
 */
import type { ConnectionConfig } from '../../../shared/accounts/connection'
import { SYSTEM } from '../../../shared/app/systemWords'
import { TextField } from '../../ui/fields/TextField'
import { CLOUD_FIELDS } from './connectionMethods'

export type ConnectionSettingsProps = {
  readonly config: ConnectionConfig
  /**
   * Takes just the settings that changed. The dialog merges them into its unsaved config, so
   * typing stores nothing until a save or a test.
   */
  readonly onEdit: (change: Partial<ConnectionConfig>) => void
}

/** Which account with a cloud provider to use. The provider's own tools have signed in to it. */
export const CloudPart = ({
  method,
  config,
  onEdit,
}: ConnectionSettingsProps & { readonly method: keyof typeof CLOUD_FIELDS }) => (
  <section className="connection-part">
    {CLOUD_FIELDS[method].map(({ setting, label, placeholder }) => (
      <TextField
        key={setting}
        label={label}
        className="connection-code"
        placeholder={placeholder}
        spellCheck={false}
        value={config[setting] ?? ''}
        onChange={text => onEdit({ [setting]: text })}
      />
    ))}
    <p className="connection-hint">
      Uses the cloud credentials already set up on this {SYSTEM.computer} (AWS CLI, gcloud or Azure CLI
      sign-in).
    </p>
  </section>
)
