import { placeholder } from './unbuilt'

export const databaseHandlers = {
  'db:generateCustomerNo': placeholder,
  'db:get': placeholder,
  'db:getInfo': placeholder,
  'db:query': placeholder,
  'db:run': placeholder,
  'db:transaction': placeholder,
  'db:backup': placeholder,
}
