/** What the device's storage and the link to the Android host are called, and say when something cannot be done. */
export const texts = {
  cancelled: 'Отменено',
  confirmDelete: (path: string) => `Удалить локальный файл или папку «${path}»?`,
  exportTooLarge: 'Экспорт ограничен 256 МиБ',
  fileExists: 'Файл уже существует',
  fileTooLarge: 'Лимит документа256МиБ',
  hostFailed: 'Операция не выполнена',
  hostFolder: 'Папка Android',
  hostMissing: 'Android File Picker недоступен в этом окружении',
  hostTimedOut: 'Истекло время ожидания файловой операции',
  invalidPath: 'Недопустимый путь',
  invalidRequest: 'Недопустимый запрос',
  isFolder: 'Это папка',
  nameTaken: 'Файл с таким именем существует',
  noChannel: 'Android канал недоступен',
  offline:
    'Сетевая функция недоступна автономно. Эта серверная функция не входит в автономную версию Quavelle.',
  storage: 'Внутри приложения / папка Android',
  storageMissing: 'Локальное хранилище недоступно',
  tooManyNames: 'Слишком много одинаковых имён',
  writeAborted: 'Запись отменена',
  writing: 'Запись локального файла',
};

/** How a picker or a question ends that the user has dismissed. */
export function userCancelled(): Error {
  return new DOMException(texts.cancelled, 'AbortError');
}

/** An error that callers tell by its code. */
export function codedError(message: string, code: string): Error {
  return Object.assign(new Error(message), { code });
}
