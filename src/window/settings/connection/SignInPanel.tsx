import { useState } from 'react'
import { PRODUCT_NAME } from '../../../shared/app/brand'
import type { SignInLink } from '../../../shared/channels/connection'
import { api } from '../../app/state/api'
import { Button } from '../../ui/buttons/Button'
import { errorText } from '../../ui/format'
import { takeLostFocus } from '../../ui/overlays/lostFocus'
import { TextField } from '../../ui/fields/TextField'
import type { Service } from './services'
import type { Services } from './useServices'

type SignInPanelProps = {
  readonly service: Service
  readonly link: SignInLink
  readonly services: Services
}

/** What the person is to do, by how the sign-in ends. */
const FIRST_STEP = {
  auto: 'Finish signing in in your browser; this screen updates by itself.',
  type: 'Open the page and type the code below.',
  paste: 'Finish signing in in your browser.',
}

/** A sign-in that waits for the person: its page, and the code to type there or to bring back. */
export const SignInPanel = ({ service: { id, name }, link, services }: SignInPanelProps) => {
  const [copied, setCopied] = useState(false)
  return (
    <div className="sign-in">
      <p>
        {FIRST_STEP[link.finish ?? 'paste']}{' '}
        <span className="muted">
          {PRODUCT_NAME} never sees your password or the code: {name}'s own sign-in does it.
        </span>
      </p>
      <div className="sign-in-link">
        <code className="clip" data-tip={`${name}'s own sign-in page`}>
          {shortLink(link.url)}
        </code>
        <Button ref={takeLostFocus} kind="primary" onClick={() => void api.aiOpenLink(link.url)}>
          Open
        </Button>
        <Button onClick={() => void navigator.clipboard.writeText(link.url).then(() => setCopied(true))}>
          {copied ? 'Copied' : 'Copy link'}
        </Button>
      </div>
      {link.deviceCode && (
        <p className="sign-in-device">
          Your code <code>{link.deviceCode}</code>
        </p>
      )}
      {(link.finish ?? 'paste') === 'paste' && <CodeForm {...link} />}
      <div className="sign-in-ways">
        {link.canUseCode && (
          <Button
            kind="quiet"
            busy={services.doing !== undefined}
            onClick={() => services.signIn(id, 'code')}
          >
            My browser is on another device: use a code instead
          </Button>
        )}
        <Button kind="quiet" onClick={services.cancelSignIn}>
          Cancel sign-in
        </Button>
      </div>
    </div>
  )
}

/** Enough to see whose page it is. */
const shortLink = (link: string): string => {
  const url = URL.parse(link)
  return url ? `${url.host}${url.pathname === '/' ? '' : url.pathname}…` : ''
}

/** A sign-in takes one code. Whether it was the right one is told by how the sign-in ends. */
const CodeForm = ({ codeUrl, finish }: SignInLink) => {
  const [code, setCode] = useState('')
  const [sent, setSent] = useState(false)
  const [problem, setProblem] = useState<string>()
  const submit = async (): Promise<void> => {
    setProblem(undefined)
    try {
      await api.aiSignInCode(code.trim())
      setCode('')
      setSent(true)
    } catch (error) {
      setProblem(errorText(error))
    }
  }
  return (
    <form
      className="sign-in-code"
      onSubmit={event => {
        event.preventDefault()
        if (code.trim() && !sent) void submit()
      }}
    >
      <p className="connection-hint">
        {finish === 'paste'
          ? 'The page shows a code when you finish. Paste it here.'
          : `If the page shows a code instead of finishing by itself${codeUrl ? ' (or your browser is on another device)' : ''}, paste it here. `}
        {codeUrl && (
          <Button kind="link" onClick={() => void api.aiOpenLink(codeUrl)}>
            Open the code page
          </Button>
        )}
      </p>
      <div className="connection-key">
        <TextField
          aria-label="Sign-in code"
          placeholder="Paste the code"
          autoComplete="off"
          spellCheck={false}
          disabled={sent}
          problem={problem}
          value={code}
          onChange={setCode}
        />
        <Button type="submit" busy={sent} disabled={!sent && !code.trim()}>
          {sent ? 'Checking…' : 'Submit code'}
        </Button>
      </div>
    </form>
  )
}
