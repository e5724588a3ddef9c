import { APP_VIEWS, VIEW_HINT, VIEW_LABEL } from '../../shared/app/view'
import { useView } from '../app/view'
import { Choice } from '../ui/fields/Choice'
import type { Saves } from './app/useSaves'
import { setView } from './setView'

/** Changes between the Focused and the Advanced view. */
export const ViewSwitch = ({ save }: Pick<Saves, 'save'>) => (
  <Choice
    name="view"
    label="View"
    min={240}
    value={useView()}
    options={APP_VIEWS.map(view => ({ value: view, label: VIEW_LABEL[view], hint: VIEW_HINT[view] }))}
    onChange={view => void save(() => setView(view))}
  />
)
