/** The sections of "Developer tools". */
import { TextField } from '../../ui/fields/TextField'
import { ClaudeSetup } from './ClaudeSetup'
import type { SectionProps } from './section'

export { RunnerSettings as Runner } from './RunnerSettings'

/**
 * An edit replaces the whole `dev` object in the draft, so each field spreads the current one
 * first; otherwise typing a command would drop the URL.
 */
export const DevServer = ({ draft: { dev }, edit }: SectionProps) => (
  <div className="settings-columns">
    <TextField
      label="Command"
      className="settings-code"
      placeholder="npm run dev"
      value={dev.command}
      onChange={command => edit({ dev: { ...dev, command } })}
    />
    <TextField
      label="URL to preview"
      className="settings-code"
      placeholder="http://localhost:5173"
      value={dev.url}
      onChange={url => edit({ dev: { ...dev, url } })}
    />
  </div>
)

/**
 * The config waits in the draft for Save, while readFiles is handed on so that the agents' files
 * can be read again from there.
 */
export const AgentSetup = ({ project, draft, edit, readFiles }: SectionProps) => (
  <ClaudeSetup
    projectId={project.id}
    userConfig={draft.userClaudeConfig}
    onChange={userClaudeConfig => edit({ userClaudeConfig })}
    readFiles={readFiles}
  />
)
