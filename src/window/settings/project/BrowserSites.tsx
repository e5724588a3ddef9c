/*
 * Lists a project's opened sites, with a button to forget one and another to sign out of them all.
 * The list belongs to the app behind the api, so each deed is followed by a fresh read instead of
 * an edit to the local copy. Both deeds run through the same attempt, whose note shows under the
 * buttons.
 */
import { useEffect, useState } from 'react'
import { api } from '../../app/state/api'
import { useStable } from '../../app/state/stable'
import { askFirst } from '../../ui/overlays/askFirst'
import { Button } from '../../ui/buttons/Button'
import { useAttempt } from '../useAttempt'

/** The sites that the person opened in the project's browser. What is done here acts at once. */
export const BrowserSites = ({ projectId }: { readonly projectId: string }) => {
  // Undefined until a read succeeds. That keeps "None yet." for a list that was read and is empty.
  const [sites, setSites] = useState<readonly string[]>()
  const [signedOut, setSignedOut] = useState(false)
  const { note, attempt } = useAttempt()
  const read = useStable(async (): Promise<void> => setSites(await api.trustedSites(projectId)))
  useEffect(() => {
    read().catch(() => undefined) // nothing is listed then
  }, [read])

  const forget = (site: string): void =>
    void attempt(site, async () => {
      // The read must come after this, or the list would still hold the forgotten site.
      await api.forgetSite(projectId, site)
      await read()
    })
  const signOut = async (): Promise<void> => {
    const question = "Sign this project's browser out of every site?"
    const text = 'This clears its cookies, storage and cache.'
    // Anything but a yes ends it here, before something is cleared.
    if (!(await askFirst({ question, text, deed: 'Sign out', danger: true }))) return
    await attempt('', async () => {
      await api.clearBrowser(projectId)
      // Set before the read, so the button tells of the sign-out even when the list can't be read
      // again afterwards.
      setSignedOut(true)
      await read()
    })
  }
  return (
    <div className="settings-part">
      <h4>Sites you opened in this project's browser</h4>
      <p className="field-note">
        Agents can go back to these without asking, until the app quits. Each project's browser has its own
        sign-ins.
      </p>
      <div className="settings-inline">
        {sites?.map(site => (
          <span key={site} className="chip">
            <span className="clip">{site}</span>
            <Button
              icon="close"
              size="small"
              label={`Forget ${site}`}
              tip={`Ask again before agents open ${site}`}
              onClick={() => forget(site)}
            />
          </span>
        ))}
        {sites?.length === 0 && <span className="muted">None yet.</span>}
      </div>
      <Button onClick={() => void signOut()}>
        {signedOut ? 'Signed out of everything' : 'Sign out of all sites'}
      </Button>
      {note && (
        <p className="field-problem" role="alert">
          {note.text}
        </p>
      )}
    </div>
  )
}
