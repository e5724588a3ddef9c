import type { KeyboardEvent } from 'react'

/** Enter with Command or Control, unless it ends what an input method is composing. */
export const isModEnter = ({ key, metaKey, ctrlKey, nativeEvent }: KeyboardEvent): boolean =>
  key === 'Enter' && (metaKey || ctrlKey) && !nativeEvent.isComposing
