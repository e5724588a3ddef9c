import type { Settings } from '../../shared/settings'
import { APP_VIEWS, VIEW_LABEL, viewOf } from '../../shared/view'
import { api } from '../app/api'
import { SegmentedControl } from '../ui/SegmentedControl'

/** Changes between the Focused and the Advanced view, at once and for the whole app. */
export const ViewSwitch = ({ settings }: { readonly settings: Settings }) => (
  <SegmentedControl
    label="View"
    value={viewOf(settings)}
    options={APP_VIEWS.map(view => ({ value: view, label: VIEW_LABEL[view] }))}
    onChange={mode => void api.setSettings({ ...settings, view: { ...settings.view, mode } })}
  />
)
