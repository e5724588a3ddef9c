import { fileUrl } from '../../../shared/app/fileUrl'
import type { Attachment } from '../../../shared/chat/chat'
import { api } from '../../app/state/api'
import { Chip } from '../../ui/signs/Chip'
import { openImageFrom } from '../../ui/images'
import { noteShape } from '../../ui/pictureShape'
import { ReplyButton } from '../Reply'
import './Attachments.css'

export const isPicture = ({ mime }: Attachment): boolean => mime.startsWith('image/')

/** The files of a sent message, in one row. */
export const Attachments = ({ items }: { readonly items: readonly Attachment[] }) => (
  <div className="attachments">
    {items.map(file =>
      isPicture(file) ? (
        <SentPicture key={file.path} {...file} />
      ) : (
        <Chip key={file.path} icon="file" data-tip={file.path} onClick={() => void api.openPath(file.path)}>
          {file.name}
        </Chip>
      ),
    )}
  </div>
)

const SentPicture = ({ name, path }: Pick<Attachment, 'name' | 'path'>) => (
  <span className="sent-picture">
    <button
      type="button"
      aria-label={`Open ${name}`}
      data-tip={name}
      onClick={({ currentTarget }) => {
        const image = currentTarget.querySelector('img')
        if (image) openImageFrom(image)
      }}
    >
      <img src={fileUrl(path)} alt={name} onLoad={noteShape} />
    </button>
    <ReplyButton to={{ text: '', image: { name, path } }} />
  </span>
)
