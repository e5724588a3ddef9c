import { use, useState } from 'react'
import { api } from '../../app/state/api'
import { OfficeContext } from '../../app/officeContext'
import { useAnswer } from '../../app/state/useAnswer'
import { seeSite } from '../../board/cardOpen'
import { Button } from '../../ui/buttons/Button'

/** Shows the business's own site as a finished job has left it, beside the page. Without a site there is nothing. */
export const SeeSite = ({ cardId }: { readonly cardId: string }) => {
  const { projectId, folder } = use(OfficeContext)
  // The pane is that of the project on screen, and only that one's folder is known here.
  const isHere = projectId !== undefined && folder !== undefined
  const { value: settings } = useAnswer(api.getProjectSettings, isHere ? projectId : undefined)
  const [isOpening, setOpening] = useState(false)
  const [hasFailed, setFailed] = useState(false)
  if (!isHere || !settings?.dev?.url) return null
  const open = async (): Promise<void> => {
    setOpening(true)
    setFailed(false)
    const { url } = await api.cardPreview(projectId, cardId).catch(() => ({ url: undefined }))
    setOpening(false)
    if (url) seeSite(url)
    else setFailed(true)
  }
  return (
    <>
      <Button busy={isOpening} onClick={() => void open()}>
        {isOpening ? 'Opening your site…' : 'See your site'}
      </Button>
      {hasFailed && (
        <p className="muted" role="alert">
          Your site didn't start. Ask your manager to look into it.
        </p>
      )}
    </>
  )
}
