import type { KnowledgeFileType } from '../../shared/knowledge/knowledge-state.ts'

const EXTENSION_TYPES = new Map<string, KnowledgeFileType>([
  ['.txt', 'txt'],
  ['.md', 'md'],
  ['.pdf', 'pdf'],
  ['.docx', 'docx'],
])

export function fileTypeForExtension(extension: string): KnowledgeFileType | undefined {
  return EXTENSION_TYPES.get(extension)
}

export function isPlainTextType(kind: KnowledgeFileType): kind is 'txt' | 'md' {
  return kind === 'txt' || kind === 'md'
}
