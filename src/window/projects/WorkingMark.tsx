import type { OfficeState } from '../app/state/officeState'
import { Spinner } from '../ui/signs/Spinner'

/** Turns beside a project's name while any of its agents works. */
export const WorkingMark = ({ office }: { readonly office: OfficeState | undefined }) =>
  office?.agents.some(({ status }) => status === 'working') && (
    <>
      <Spinner />
      <span className="spoken">Working</span>
    </>
  )
