/*
 * Shows what the project's Claude Code files hold and offers each subagent there as a specialist
 * of the app. The configuration is asked for by project id, and nothing is drawn until it is
 * there. Adding one sends its name, description and prompt to the api, remembers its path for the
 * button, then has the parent read the agent files again. The switch at the end only reports to
 * the parent, which holds its value.
 */
import { useState } from 'react'
import type { ClaudeSubagent } from '../../../shared/channels/branches'
import { PRODUCT_NAME } from '../../../shared/app/brand'
import { api } from '../../app/state/api'
import { useAnswer } from '../../app/state/useAnswer'
import { Button } from '../../ui/buttons/Button'
import { Toggle } from '../../ui/fields/Toggle'
import { useAttempt } from '../useAttempt'

type ClaudeSetupProps = {
  readonly projectId: string
  /** Agents also load the person's own configuration. */
  readonly userConfig: boolean
  readonly onChange: (userConfig: boolean) => void
  /**
   * Awaited after a specialist is added, within the same attempt.
   */
  readonly readFiles: () => Promise<void>
}

/** What the project's Claude Code configuration gives every agent already. */
export const ClaudeSetup = ({ projectId, userConfig, onChange, readFiles }: ClaudeSetupProps) => {
  const { value: setup } = useAnswer(api.claudeConfig, projectId)
  const { running: adding, note, attempt } = useAttempt()
  // The paths added since this was mounted. They only turn a button to "Added"; nothing is stored
  // from them.
  const [added, setAdded] = useState<readonly string[]>([])
  // Has to stay below the hooks, since React needs the same hooks in each render.
  if (!setup) return null
  const add = ({ name, description, prompt, path }: ClaudeSubagent): void =>
    void attempt(path, async () => {
      // The role is cut to ROLE_LENGTH: of a description of 100 characters the first 80 are kept.
      // The prompt goes over whole.
      await api.addAgent(projectId, {
        name,
        role: description.slice(0, ROLE_LENGTH),
        instructions: prompt,
      })
      // Comes before the files are read again, so a failed read doesn't offer the same subagent a
      // second time.
      setAdded(paths => [...paths, path])
      await readFiles()
    })
  // A CLAUDE.md is shown with its folder only: /work/app/docs/CLAUDE.md becomes docs/CLAUDE.md.
  // Splitting at both kinds of slash makes Windows paths come out the same way.
  const rows = [
    ['CLAUDE.md', setup.claudeMd.map(path => path.split(/[/\\]/).slice(-2).join('/'))],
    ['Skills', setup.skills],
    ['Commands', setup.commands],
    ['MCP servers (.mcp.json)', setup.mcpServers],
    ['Hooks', setup.hooks],
  ] as const
  return (
    <>
      <p>
        Every agent loads the project's existing CLAUDE.md, skills, subagents, hooks and .mcp.json, so nothing
        needs copying into {PRODUCT_NAME}.
      </p>
      <dl className="settings-facts">
        {rows.map(([label, items]) => (
          <div key={label}>
            <dt>{label}</dt>
            <dd className="clip" data-tip={items.join(', ') || undefined}>
              {items.join(', ') || 'None'}
            </dd>
          </div>
        ))}
      </dl>
      {setup.agents.length > 0 && (
        <div className="settings-part">
          <h4>Subagents</h4>
          <ul className="settings-rows">
            {setup.agents.map(agent => {
              // Goes by path, so that two subagents with one name are told apart. While one is
              // being added, the buttons of all are disabled.
              const isAdded = added.includes(agent.path)
              return (
                <li key={agent.path}>
                  <span className="clip">{agent.name}</span>
                  <span className="clip muted">{agent.description || 'No description'}</span>
                  <Button
                    size="small"
                    tip="Make it a specialist with its own chat and board cards. Agents can already call it as a subagent."
                    disabled={isAdded || adding !== undefined}
                    onClick={() => add(agent)}
                  >
                    {isAdded ? 'Added' : 'Add as specialist'}
                  </Button>
                </li>
              )
            })}
          </ul>
        </div>
      )}
      {note && (
        <p className="field-problem" role="alert">
          {note.text}
        </p>
      )}
      <Toggle
        label="Also load ~/.claude"
        hint="Your personal CLAUDE.md, skills, subagents and settings."
        checked={userConfig}
        onChange={onChange}
      />
    </>
  )
}

/** The most of a subagent's description that becomes a specialist's role. */
const ROLE_LENGTH = 80
