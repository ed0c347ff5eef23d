import { KNOWLEDGE_FILE_TYPES, type KnowledgeFileType } from '../../shared/knowledge/knowledge-state.ts'

export function fileTypeForExtension(extension: string): KnowledgeFileType | undefined {
  return KNOWLEDGE_FILE_TYPES.find((type) => extension === `.${type}`)
}

export function isPlainTextType(kind: KnowledgeFileType): kind is 'txt' | 'md' {
  return kind === 'txt' || kind === 'md'
}
