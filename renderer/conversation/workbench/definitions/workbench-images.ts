import type { ConversationPreviewImage } from '../../../workbench-surfaces/surfaces/surface-types.ts'

/** One of the images of a conversation, as its panel shows them. */
export type WorkbenchImageItem = ConversationPreviewImage
