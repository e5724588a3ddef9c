import { APP_VIEWS, VIEW_LABEL } from '../../shared/app/view'
import { useView } from '../app/view'
import { SegmentedControl } from '../ui/SegmentedControl'
import { setView } from './setView'

/** Changes between the Focused and the Advanced view. */
export const ViewSwitch = () => (
  <SegmentedControl
    label="View"
    value={useView()}
    options={APP_VIEWS.map(view => ({ value: view, label: VIEW_LABEL[view] }))}
    onChange={view => void setView(view)}
  />
)
