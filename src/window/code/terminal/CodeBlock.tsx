import type { ReactNode } from 'react'
import { createContext, isValidElement, use, useState } from 'react'
import { OfficeContext } from '../../app/officeContext'
import { useView } from '../../app/view'
import { Button } from '../../ui/buttons/Button'
import { CopyButton } from '../../ui/buttons/CopyButton'
import { classes } from '../../ui/classes'
import { explainCommand, stepAsk, shellCommand } from './commands'
import { runInTerminal } from './runInTerminal'
import '../../chat/asks/PermissionCard.css'
import './CodeBlock.css'

/** Whether the code blocks around it show raw commands only. */
export const DevViewContext = createContext(false)

/** A block of code in a text, to copy or to run in the project's terminal. */
export const CodeBlock = ({ children }: { readonly children: ReactNode }) => {
  const { projectId } = use(OfficeContext)
  const canRun = useView() === 'developer' && projectId !== undefined
  const [isAsking, setAsking] = useState(false)
  const { language, text } = codeOf(children)
  const command = canRun ? shellCommand(language, text) : undefined
  const risk = command && stepAsk(command)
  const run = (): void => {
    setAsking(false)
    if (canRun && command) void runInTerminal(projectId, command)
  }
  return (
    <div className={classes('code-block', command && 'code-block-runs')}>
      <div className="code-block-actions">
        {command && (
          <Button
            icon="play"
            size="small"
            label="Run in terminal"
            onClick={risk ? () => setAsking(true) : run}
          />
        )}
        <CopyButton kind="quiet" text={text} />
      </div>
      <pre>{children}</pre>
      {isAsking && command && risk && (
        <RunQuestion {...{ command, risk }} onRun={run} onCancel={() => setAsking(false)} />
      )}
    </div>
  )
}

type QuestionProps = {
  readonly command: string
  readonly risk: string
  readonly onRun: () => void
  readonly onCancel: () => void
}

const RunQuestion = ({ command, risk, onRun, onCancel }: QuestionProps) => {
  const isRaw = use(DevViewContext)
  return (
    <section className="card ask" role="alertdialog" aria-label="Run this command?">
      {!isRaw && <p>{explainCommand(command)}</p>}
      <h2>Run this command?</h2>
      <p>{risk}</p>
      {isRaw && <pre>{command}</pre>}
      <div className="ask-answers">
        <Button kind="primary" onClick={onRun}>
          Run it
        </Button>
        <Button kind="quiet" onClick={onCancel}>
          Cancel
        </Button>
      </div>
    </section>
  )
}

/** The language and the text of a block as it was rendered. */
const codeOf = (children: ReactNode): { readonly language?: string | undefined; readonly text: string } => {
  const [code] = [children].flat()
  if (!isValidElement<{ readonly className?: string; readonly children?: ReactNode }>(code))
    return { text: '' }
  const { className, children: inside } = code.props
  return {
    language: /(?:^|\s)language-([\w-]+)/.exec(className ?? '')?.[1],
    text: [inside]
      .flat()
      .map(part => (typeof part === 'string' ? part : ''))
      .join(''),
  }
}
