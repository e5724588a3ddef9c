const FIELDS = 'textarea, [role=textbox], input:not([type=checkbox], [type=radio])'

/**
 * Whether the person is in a field. A dialog that came up by itself would then take their next keys for its own, and a
 * Tab and an Enter could start something there.
 */
export const isWriting = (): boolean => document.activeElement?.matches(FIELDS) ?? false
