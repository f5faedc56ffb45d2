/*
 * Creates the one server that importers of this module share.
 */
import { FilePageServer } from './file-page-server.ts'

export const filePageServer = new FilePageServer()
