import { Icon } from '../../ui/signs/Icon'

/** Stands beside finished work. */
export const DocGlyph = () => <Icon name="file" size={12} />
