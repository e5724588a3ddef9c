/*
 * Draws a single button that counts the items of `officeNeeds`, names the first of them and lists
 * every title in its tip. A press goes to `onOpen`, and nothing is answered here.
 */
import type { OfficeState } from '../../app/state/officeState'
import { visibleText } from '../../markdown/visibleText'
import { Dot } from '../../ui/signs/Dot'
import { officeNeeds } from './officeNeeds'
import './SimpleNeedsBanner.css'

type SimpleNeedsBannerProps = { readonly office: OfficeState; readonly onOpen: () => void }

/** One line over the other screens of a business, which leads to its home while something waits there. */
export const SimpleNeedsBanner = ({ office, onOpen }: SimpleNeedsBannerProps) => {
  const titles = officeNeeds(office).items.map(({ title }) => visibleText(title))
  // Past this point there is at least one title, so the first can be shown without a check.
  if (!titles.length) return null
  return (
    <button type="button" className="needs-line" data-tip={titles.join('\n')} onClick={onOpen}>
      <Dot tone="needs" />
      <span className="needs-line-count clip">
        {titles.length === 1 ? '1 thing needs you' : `${titles.length} things need you`}
      </span>
      <span className="needs-line-first muted clip">{titles[0]}</span>
      <span className="needs-line-link">Show me</span>
    </button>
  )
}
