import { IconPencil, IconTrash } from '@tabler/icons-react'
import { useI18n } from '../texts/i18n.tsx'
import { IconButton } from '../ui/icon-button.tsx'
import classes from './tools.module.css'

interface ItemButtonsProps {
  /** What the user knows the item by. */
  name: string
  onEdit: () => void
  /** None for what can't be deleted. */
  onDelete?: (() => void) | undefined
}

export function ItemButtons({ name, onEdit, onDelete }: ItemButtonsProps) {
  const { t } = useI18n()
  return (
    <>
      <IconButton label={t('tools.editItem', { name })} hint={t('common.edit')} onClick={onEdit}>
        <IconPencil size={16} />
      </IconButton>
      {onDelete ? (
        <IconButton label={t('tools.deleteItem', { name })} hint={t('common.delete')} onClick={onDelete}>
          <IconTrash size={16} />
        </IconButton>
      ) : (
        <span className={classes.noButton} />
      )}
    </>
  )
}
