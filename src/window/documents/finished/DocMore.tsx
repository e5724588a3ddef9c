import { MenuItem } from '../../ui/overlays/Menu'
import { MenuButton } from '../../ui/buttons/MenuButton'

/** What is rarely done to a document, apart from the rest. */
export const DocMore = ({ onDelete }: { readonly onDelete: () => void }) => (
  <MenuButton
    icon="more"
    label="More for this document"
    tip="More"
    align="end"
    menu={
      <MenuItem danger onClick={onDelete}>
        Delete document
      </MenuItem>
    }
  />
)
