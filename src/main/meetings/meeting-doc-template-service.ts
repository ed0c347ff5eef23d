/** Without meetings there are no documents to make, and no templates for them. */
const documentTemplates = { getAll: (): unknown[] => [] }
export function getMeetingDocTemplateService(): typeof documentTemplates {
  return documentTemplates
}
