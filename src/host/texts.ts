/** The messages of the local storage and the connection to the Android host. */
const russian = {
  cancelled: 'Отменено',
  chooseDevice: 'Выберите This device.',
  confirmDelete: (path: string, hasMedia: boolean) =>
    `Удалить локальный файл или папку «${path}»${hasMedia ? ' вместе с медиафайлами' : ''}?`,
  exportTooLarge: 'Экспорт ограничен 256 МиБ',
  fileExists: 'Файл уже существует',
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
  storedIn: (folder: string) => `${folder} (Внутри приложения / папка Android)`,
  storageMissing: 'Локальное хранилище недоступно',
  tooManyNames: 'Слишком много одинаковых имён',
  writeAborted: 'Запись отменена',
  writing: 'Запись локального файла',
};

const english: typeof russian = {
  cancelled: 'Cancelled',
  chooseDevice: 'Choose "This device (download)".',
  confirmDelete: (path: string, hasMedia: boolean) =>
    `Delete "${path.slice(path.lastIndexOf('/') + 1)}"${hasMedia ? ' and its media' : ''} from this browser?`,
  exportTooLarge: 'Exports can have 256 MiB at most. FLAC and MP3 need less than WAV.',
  fileExists: 'The file already exists',
  hostFailed: 'The operation has failed',
  hostFolder: 'Android folder',
  hostMissing: 'The Android file picker is not available here',
  hostTimedOut: 'Android took too long to answer',
  invalidPath: 'Invalid path',
  invalidRequest: 'Invalid request',
  isFolder: 'This is a folder',
  nameTaken: 'There is a file of that name',
  noChannel: 'Android cannot be reached',
  offline: 'This needs a server, which this version of Quavelle does without.',
  storage: 'This browser',
  storedIn: (folder: string) => `${folder} in this browser`,
  storageMissing: 'The storage of this browser is not available',
  tooManyNames: 'There are too many files of that name',
  writeAborted: 'Writing was cancelled',
  writing: 'Writing the file',
};

/** Russian if that is the browser's language, or else English. */
export const texts = /^ru\b/i.test(globalThis.navigator?.language ?? '') ? russian : english;

/** The error of a picker or a confirmation that the user has cancelled. */
export function userCancelled(): Error {
  return new DOMException(texts.cancelled, 'AbortError');
}

/** An error with a code for callers. */
export function codedError(message: string, code: string): Error {
  return Object.assign(new Error(message), { code });
}
