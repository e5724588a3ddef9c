/** The project's shell, for the person to type into. */
import { useEffect, useRef, useState } from 'react'
import { useStable } from '../../app/state/stable'
import { comboOf, IS_MAC, leadsAway } from '../../settings/keys'
import { useSettings } from '../../settings/useSettings'
import { Button } from '../../ui/buttons/Button'
import { tildify } from '../../ui/format'
import type { PaneProps } from '../panes/bodies'
import { FindInTerminal } from './FindInTerminal'
import { restartShell, sessionOf, showSession, useExited } from './sessions'
import './TerminalPane.css'

export const TerminalPane = ({ project: { id: projectId, folder } }: PaneProps) => {
  const session = sessionOf(projectId)
  const hasExited = useExited(session)
  const slot = useRef<HTMLDivElement>(null)
  const [isFinding, setFinding] = useState(false)
  const sought = useRef<HTMLInputElement>(null)
  const keys = useSettings()?.keys

  const takesKey = useStable((press: KeyboardEvent): boolean => {
    const combo = comboOf(press)
    if (combo === (IS_MAC ? 'Mod+F' : 'Mod+Shift+F')) {
      press.preventDefault()
      setFinding(true)
      sought.current?.select()
      return true
    }
    if (!IS_MAC && combo === 'Mod+Shift+C') {
      press.preventDefault()
      const selected = session.terminal.getSelection()
      if (press.type === 'keydown' && selected) void navigator.clipboard.writeText(selected)
      return true
    }
    // The browser pastes by itself.
    if (!IS_MAC && combo === 'Mod+Shift+V') return true
    // The emulator would type these into the shell.
    return leadsAway(press, keys)
  })
  useEffect(() => {
    return slot.current ? showSession(session, slot.current, { takesKey }) : undefined
  }, [session, takesKey])

  return (
    <div className="terminal">
      <div className="terminal-bar">
        <span className="terminal-folder clip" data-tip={folder}>
          {tildify(folder)}
        </span>
        {hasExited && <span className="muted">Exited</span>}
        <span className="push" />
        <Button kind="quiet" size="small" tip="Clear the scrollback" onClick={() => session.terminal.clear()}>
          Clear
        </Button>
        <Button
          kind="quiet"
          size="small"
          tip="End this shell and start a new one"
          onClick={() => restartShell(session)}
        >
          Restart
        </Button>
      </div>
      {isFinding && (
        <FindInTerminal
          search={session.search}
          input={sought}
          onClose={() => {
            setFinding(false)
            session.terminal.focus()
          }}
        />
      )}
      <div ref={slot} className="terminal-slot" />
    </div>
  )
}
