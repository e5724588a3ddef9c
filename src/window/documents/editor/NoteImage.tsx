/** Pictures in a formatted text, drawn and opened as everywhere else. Their paths stay as the Markdown has them. */
import { Node } from '@tiptap/core'
import type { ReactNodeViewProps } from '@tiptap/react'
import { NodeViewWrapper, ReactNodeViewRenderer } from '@tiptap/react'
import { isRecord } from '../../../shared/basics/shapes'
import { Picture } from '../../markdown/Picture'

/** A live room drops the marks of a picture, so it holds its link itself. */
export const NoteImage = Node.create({
  name: 'image',
  group: 'inline',
  inline: true,
  draggable: true,
  addAttributes: () => ({
    src: {
      default: '',
      rendered: false,
      parseHTML: picture => picture.dataset.src ?? picture.getAttribute('src'),
    },
    alt: { default: null },
    title: { default: null },
    link: {
      default: null,
      parseHTML: ({ dataset }) =>
        dataset.href ? { href: dataset.href, title: dataset.linkTitle ?? null } : null,
      renderHTML: ({ link }) =>
        isRecord(link) ? { 'data-href': link.href, 'data-link-title': link.title } : {},
    },
  }),
  parseHTML: () => [{ tag: 'img[data-src], img[src]' }],
  // Without a source: the browser would load it at once, and tell a server what an agent put into its address.
  renderHTML: ({ node, HTMLAttributes }) => ['img', { ...HTMLAttributes, 'data-src': node.attrs.src }],
  addNodeView: () => ReactNodeViewRenderer(PictureView, { as: 'span' }),
})

const PictureView = ({ node: { attrs } }: ReactNodeViewProps) => (
  <NodeViewWrapper as="span">
    <Picture src={String(attrs.src)} alt={typeof attrs.alt === 'string' ? attrs.alt : ''} />
  </NodeViewWrapper>
)
