/*
 * Guides the person through a sign-in that goes on in the browser, with buttons to open or copy
 * its link and a form for a code. The panel doesn't learn by itself whether the sign-in worked:
 * CodeForm only hands the code over and then waits, and the parent has to take the panel away once
 * the sign-in ends. Cancelling is likewise left to the parent through onCancel.
 */
import { useState } from 'react'
import { PRODUCT_NAME } from '../../shared/app/brand'
import type { SignInLink } from '../../shared/channels/connection'
import { api } from '../app/api'
import { Button } from '../ui/Button'
import { errorText } from '../ui/format'
import { takeLostFocus } from '../ui/lostFocus'
import { TextField } from '../ui/TextField'
import type { Service } from './services'

type SignInPanelProps = {
  readonly service: Service
  readonly link: SignInLink
  readonly onCancel: () => void
}

/** A sign-in that waits for the person: its page, and a field for the code that the page may show. */
export const SignInPanel = ({ service: { name }, link, onCancel }: SignInPanelProps) => {
  // Set only once the clipboard has taken the link, and never set back, so the button keeps saying
  // "Copied" as long as the panel is mounted.
  const [copied, setCopied] = useState(false)
  return (
    <div className="sign-in">
      <p>
        Finish signing in in your browser. {PRODUCT_NAME} never sees your password or the code: {name}'s own
        sign-in does it.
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
      <CodeForm codeUrl={link.codeUrl} />
      <Button kind="quiet" className="sign-in-cancel" onClick={onCancel}>
        Cancel sign-in
      </Button>
    </div>
  )
}

/** Enough to see whose page it is. */
const shortLink = (link: string): string => {
  // URL.parse gives null for a text that is no URL, where the constructor would throw. Only host
  // and path are shown, and a bare "/" is dropped; the query is left out, so Open and Copy must
  // use the full link.
  const url = URL.parse(link)
  return url ? `${url.host}${url.pathname === '/' ? '' : url.pathname}…` : ''
}

/** A sign-in takes one code. Whether it was the right one is told by how the sign-in ends. */
const CodeForm = ({ codeUrl }: Pick<SignInLink, 'codeUrl'>) => {
  const [code, setCode] = useState('')
  // Goes to true once and stays there, which locks the field and the button. Another code can be
  // entered only in a newly mounted form.
  const [sent, setSent] = useState(false)
  const [problem, setProblem] = useState<string>()
  const submit = async (): Promise<void> => {
    // Takes away the message of an earlier try, so it doesn't stand beside the new one.
    setProblem(undefined)
    try {
      // Space around a pasted code is cut off. The field is emptied and locked only after the call
      // succeeds; if it fails, the code stays in the field to be corrected or sent again.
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
        // Without this the browser would submit the form itself and reload the page.
        event.preventDefault()
        // The same condition as on the button, kept here as well for submits that don't come from
        // a click. A code of nothing but spaces is ignored.
        if (code.trim() && !sent) void submit()
      }}
    >
      <p className="connection-hint">
        If the page shows a code instead of finishing by itself
        {codeUrl && ' (or your browser is on another device)'}, paste it here.{' '}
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
