import { Icon } from '../../ui/Icon'

/** Stands beside finished work. */
export const DocGlyph = () => <Icon name="file" size={12} />
