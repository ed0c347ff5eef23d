import type { DictationTemplate, TemplateField } from '../../shared/dictation/templates.ts'

const startedAt = Date.now()

const field = (id: string, label: string, promptText: string, required: boolean, maxDurationSec: number) =>
  ({ id, name: id, label, promptText, required, maxDurationSec }) satisfies TemplateField

const template = (id: string, name: string, description: string, fields: TemplateField[], lines: string[]) =>
  ({
    id,
    name,
    description,
    fields,
    outputFormat: lines.join('\n'),
    isBuiltin: true,
    createdAt: startedAt,
    updatedAt: startedAt,
  }) satisfies DictationTemplate

export function builtinTemplates(): DictationTemplate[] {
  return [
    template(
      'builtin-email',
      'Email',
      'Email template with recipient, subject, and body',
      [
        field('recipient', 'Recipient', 'Who is this email for?', true, 15),
        field('subject', 'Subject', 'What is the subject?', true, 15),
        field('body', 'Body', 'Please dictate the email body.', true, 120),
      ],
      ['To: {{recipient}}', 'Subject: {{subject}}', '', '{{body}}'],
    ),
    template(
      'builtin-meeting-notes',
      'Meeting Notes',
      'Meeting notes template',
      [
        field('title', 'Title', 'What is the meeting title?', true, 15),
        field('attendees', 'Attendees', 'Who attended?', false, 30),
        field('agenda', 'Agenda', 'What was discussed?', true, 120),
        field('decisions', 'Decisions', 'What decisions were made?', false, 60),
      ],
      [
        '# {{title}}',
        '',
        'Attendees: {{attendees}}',
        '',
        '## Agenda',
        '{{agenda}}',
        '',
        '## Decisions',
        '{{decisions}}',
      ],
    ),
    template(
      'builtin-report',
      'Report',
      'Simple report template',
      [
        field('title', 'Title', 'Report title?', true, 15),
        field('summary', 'Summary', 'Summarize the key points.', true, 60),
        field('details', 'Details', 'Provide the details.', true, 180),
      ],
      ['# {{title}}', '', '## Summary', '{{summary}}', '', '## Details', '{{details}}'],
    ),
  ]
}
