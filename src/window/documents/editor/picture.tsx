/** Pictures in a formatted text, drawn and opened as everywhere else. Their paths stay as the Markdown has them. */
import { Node } from '@tiptap/core'
import type { ReactNodeViewProps } from '@tiptap/react'
import { NodeViewWrapper, ReactNodeViewRenderer } from '@tiptap/react'
import { Picture as DrawnPicture } from '../../markdown/Picture'

/** A live room drops the marks of a picture, so it holds its link itself. */
export const Picture = Node.create({
  name: 'image',
  group: 'inline',
  inline: true,
  draggable: true,
  addAttributes: () => ({
    src: { default: '' },
    alt: { default: null },
    title: { default: null },
    link: { default: null, rendered: false },
  }),
  parseHTML: () => [{ tag: 'img[src]' }],
  renderHTML: ({ HTMLAttributes }) => ['img', HTMLAttributes],
  addNodeView: () => ReactNodeViewRenderer(PictureView, { as: 'span' }),
})

const PictureView = ({ node: { attrs } }: ReactNodeViewProps) => (
  <NodeViewWrapper as="span">
    <DrawnPicture src={String(attrs.src)} alt={typeof attrs.alt === 'string' ? attrs.alt : ''} />
  </NodeViewWrapper>
)
