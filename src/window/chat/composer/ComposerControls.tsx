/*
 * Draws the row of small menus that set an agent's permission mode, model and effort, and puts a
 * usage indicator at the end. Each menu reads the current value from the agent it is given and
 * sends a pick out as an action through act. No choice is kept here, so a check mark moves only
 * when a changed agent comes back in.
 */
import type { ReactNode } from 'react'
import type { Account } from '../../../shared/accounts/accounts'
import { type Effort, EFFORT_LABEL, EFFORT_LEVELS } from '../../../shared/accounts/effort'
import { modelChoice, type ModelChoice } from '../../../shared/accounts/modelNames'
import { isAcp } from '../../../shared/accounts/plans'
import type { AgentInfo } from '../../../shared/agents/agents'
import type { OfficeAction } from '../../../shared/channels/actions'
import { MODE_LABELS } from '../../../shared/permissions/modeLabels'
import type { PermissionMode } from '../../../shared/permissions/permissions'
import { useView } from '../../app/view'
import { askFirst } from '../../ui/overlays/askFirst'
import { MenuItem } from '../../ui/overlays/Menu'
import { MenuButton } from '../../ui/buttons/MenuButton'
import { LimitIndicator, SpendIndicator, type SpendProps } from './UsagePill'
import './ComposerControls.css'

type AgentProps = { readonly agent: AgentInfo; readonly act: (action: OfficeAction) => void }

type ComposerControlsProps = AgentProps & {
  readonly account: Account | undefined
  readonly spend: SpendProps
}

/** Under the composer in the Advanced view: the agent's permissions, model and effort, and what is used. */
export const ComposerControls = ({ agent, account, act, spend }: ComposerControlsProps) => {
  // The view hook runs on each render, before this return. A hook added further down would be
  // skipped in the simple view and break React's hook order when the view changes.
  if (useView() === 'simple') return null
  // The models on offer are Claude's. Another program ignores them, and takes one of its own by /model.
  const choice = isAcp(agent) ? undefined : modelChoice(agent, account?.models)
  // Efforts come from the current model. If there is no choice, no current model or no list on it,
  // all levels are offered, while an empty list hides the menu. Limits without windows count as
  // none, so the spend is shown instead.
  return (
    <div className="composer-controls">
      <ModeMenu {...{ agent, act }} />
      {choice && <ModelMenu {...{ agent, act, choice }} />}
      <EffortMenu {...{ agent, act }} efforts={choice?.current?.efforts ?? EFFORT_LEVELS} />
      {account?.limits?.windows.length ? (
        <LimitIndicator limits={account.limits} />
      ) : (
        <SpendIndicator {...spend} />
      )}
    </div>
  )
}

type PillProps = {
  readonly label: string
  readonly tip: string
  readonly className?: string
  readonly children: ReactNode
}

/**
 * The children become the menu that opens, not the content of the button, which shows only the
 * label. Tip and class name pass through to the button.
 */
const Pill = ({ label, children, ...button }: PillProps) => (
  <MenuButton kind="quiet" size="small" side="top" menu={children} {...button}>
    <span className="clip">{label}</span>
  </MenuButton>
)

const ModeMenu = ({ agent, act }: AgentProps) => {
  // The agent's own mode wins over its default. A value that no label knows falls back to the
  // first label, so there is something to show either way.
  const inForce =
    MODE_LABELS.find(({ value }) => value === (agent.permissionMode ?? agent.defaultPermissionMode)) ??
    MODE_LABELS[0]
  const pick = async (mode: PermissionMode): Promise<void> => {
    // Asks only on the way into bypassing: picking it again while it is in force goes straight
    // through. A refusal ends here, before any action is sent.
    if (mode === 'bypassPermissions' && inForce.value !== mode && !(await meansToBypass(agent))) return
    // Without a mode of its own, the agent follows its default when that changes.
    act({
      type: 'set_permission_mode',
      agentId: agent.id,
      ...(mode !== agent.defaultPermissionMode && { mode }),
    })
  }
  return (
    <Pill label={inForce.label} tip="Permission mode" className={`composer-mode-${inForce.value}`}>
      {MODE_LABELS.map(({ value, label, description }) => (
        <MenuItem
          key={value}
          hint={description}
          checked={value === inForce.value}
          danger={value === 'bypassPermissions'}
          onClick={() => void pick(value)}
        >
          {label}
        </MenuItem>
      ))}
    </Pill>
  )
}

const meansToBypass = ({ name }: AgentInfo): Promise<boolean> =>
  askFirst({
    question: `Bypass permissions for ${name}?`,
    text: 'It will run shell commands, edit and delete files, and use every tool without asking you first. Use this only in a folder you trust.',
    deed: 'Bypass permissions',
    danger: true,
  })

type ModelProps = AgentProps & { readonly choice: ModelChoice }

/**
 * Picking the usual model sends the action without a model. Models are compared by identity, so
 * current and usual must be the very objects from the list, or no item is checked and the usual
 * one is sent by name.
 */
const ModelMenu = ({ agent, act, choice: { models, current, usual, label } }: ModelProps) => (
  <Pill label={label} tip="Model">
    {models.map(model => (
      <MenuItem
        key={model.value}
        hint={model.description}
        checked={model === current}
        onClick={() =>
          act({ type: 'set_model', agentId: agent.id, ...(model !== usual && { model: model.value }) })
        }
      >
        {model.displayName}
      </MenuItem>
    ))}
  </Pill>
)

const EffortMenu = ({ agent, act, efforts }: AgentProps & { readonly efforts: readonly Effort[] }) => {
  if (!efforts.length) return null
  // With neither an effort of its own nor an applied one, the button reads "Effort" and no item is
  // checked. Unlike mode and model, a pick here sends its value in every case.
  const inUse = agent.effort ?? agent.appliedEffort
  return (
    <Pill label={inUse ? EFFORT_LABEL[inUse] : 'Effort'} tip="Reasoning effort">
      {efforts.map(effort => (
        <MenuItem
          key={effort}
          checked={effort === inUse}
          onClick={() => act({ type: 'set_effort', agentId: agent.id, effort })}
        >
          {EFFORT_LABEL[effort]}
        </MenuItem>
      ))}
    </Pill>
  )
}
