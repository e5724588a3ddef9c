import { useCallback, useState } from 'react'
import { SegmentedControl } from '../../ui/fields/SegmentedControl'

/** Up to this width, in pixels, a diff has no room for two columns. */
export const ONE_COLUMN_WIDTH = 700

/** Whether the element that gets the `ref`, as wide as the diff, has room for two columns. */
export const useSplitRoom = () => {
  const [hasRoom, setHasRoom] = useState(true)
  const ref = useCallback((element: HTMLElement | null) => {
    if (!element) return undefined
    const observer = new ResizeObserver(() => setHasRoom(element.offsetWidth > ONE_COLUMN_WIDTH))
    observer.observe(element)
    return () => observer.disconnect()
  }, [])
  return { ref, hasRoom }
}

type LayoutSwitchProps = {
  /** What one column is called here. */
  readonly one: string
  /** The person's choice, which waits while there is no room for it. */
  readonly split: boolean
  readonly hasRoom: boolean
  readonly edged?: boolean
  readonly onChange: (split: boolean) => void
}

/** A diff in one column or in two. */
export const LayoutSwitch = ({ one, split, hasRoom, edged, onChange }: LayoutSwitchProps) => (
  <SegmentedControl
    label="Layout"
    {...(edged && { edged })}
    value={split && hasRoom ? 'split' : 'one'}
    options={[
      { value: 'one', label: one },
      {
        value: 'split',
        label: 'Split',
        disabled: !hasRoom,
        ...(!hasRoom && { tip: 'There is no room for two columns here' }),
      },
    ]}
    onChange={layout => onChange(layout === 'split')}
  />
)
