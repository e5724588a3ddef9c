import { useEffect, useState } from 'react'
import type { LanguageServerStatus } from '../../../shared/channels/editor'
import { api } from '../../app/state/api'
import { withCombo } from '../../settings/keys'
import { Button } from '../../ui/buttons/Button'

const LSP_BY_EXT: ReadonlyMap<string, string> = new Map([
  ['py', 'python'],
  ['pyi', 'python'],
  ['go', 'go'],
  ['rs', 'rust'],
  ['c', 'c'],
  ['h', 'c'],
  ['cc', 'cpp'],
  ['cpp', 'cpp'],
  ['hpp', 'cpp'],
  ['rb', 'ruby'],
])

/** Which language server knows the file, or how to install one. */
export const LanguageServer = ({ path }: { readonly path: string }) => {
  const language = LSP_BY_EXT.get(path.slice(path.lastIndexOf('.') + 1).toLowerCase())
  const [answer, setAnswer] = useState<{ readonly language: string; readonly status: LanguageServerStatus }>()
  const [copied, setCopied] = useState(false)
  useEffect(() => {
    if (!language) return
    // Without an answer there is nothing to say.
    api.lspStatus(language).then(
      status => setAnswer({ language, status }),
      () => undefined,
    )
  }, [language])

  if (!answer || answer.language !== language || !answer.status.supported) return null
  const { name, installed, install } = answer.status
  if (installed) {
    const tip = `${withCombo('Go to definition, references', 'Shift+F12')} and hover come from ${name}`
    return (
      <span className="ed-server" data-tip={tip}>
        {name}
      </span>
    )
  }
  const copy = (): void => void navigator.clipboard.writeText(install).then(() => setCopied(true))
  return (
    <Button
      kind="quiet"
      tip={`Go to definition is a text search for now. Install ${name} for exact results: ${install} (click to copy)`}
      onClick={copy}
    >
      {copied ? 'Copied' : `Install ${name}`}
    </Button>
  )
}
